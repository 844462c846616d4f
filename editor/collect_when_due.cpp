// The usual way: a collection when enough storage has been taken since the last one.

extern const bool collect_at_every_call = false;
