/** The clock that counts down to the deadlines promised to a customer. */
import "./slaclock/sla-clock.ts";
