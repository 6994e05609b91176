/** The namespace `KLOR` with all its operations. Import it from here: only then are they all in place. */
export * from "#lib/utils/classes";
export * from "#lib/utils/deferred";
export * from "#lib/utils/klor";
export * from "#lib/utils/loading";
export * from "#lib/utils/when";

import "#lib/utils/timer";
