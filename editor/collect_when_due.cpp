// The normal setting: collect when enough storage has been allocated since the last collection.

extern const bool collect_at_every_call = false;
