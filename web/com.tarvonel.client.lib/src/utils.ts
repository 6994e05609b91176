/** The namespace `KLOR` with all its operations. Always import it from this file, so that all of them are in place. */
export * from "#lib/utils/ajax";
export * from "#lib/utils/answer";
export * from "#lib/utils/classes";
export * from "#lib/utils/deferred";
export * from "#lib/utils/empty-values";
export * from "#lib/utils/is-true";
export * from "#lib/utils/klor";
export * from "#lib/utils/loading";
export * from "#lib/utils/number-types";
export * from "#lib/utils/package-fields";
export * from "#lib/utils/proxy";
export * from "#lib/utils/queues";
export * from "#lib/utils/when";
export * from "#lib/utils/with-parameters";
export * from "#lib/utils/without-rounding-errors";
export * from "#lib/utils/wrapped-value";
export * from "#lib/utils/xml";
export * from "#lib/utils/xml-object";

import "#lib/utils/array";
import "#lib/utils/custom-names";
import "#lib/utils/json";
import "#lib/utils/objects";
import "#lib/utils/page";
import "#lib/utils/texts";
import "#lib/utils/timer";
