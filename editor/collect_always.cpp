// For tests: a collection at every call of `eval' and `funcall' reveals unprotected values.

extern const bool collect_at_every_call = true;
