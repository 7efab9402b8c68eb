#error The libraries must not find a header of the host where they have one of that name.
