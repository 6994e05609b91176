/** The clock that counts down to what a customer was promised. */
import "./slaclock/sla-clock.ts";
