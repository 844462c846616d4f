// For tests: a collection at every call of `eval' and `funcall' finds what nobody protects.

extern const bool collect_at_every_call = true;
