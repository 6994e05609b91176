/** The whole framework core: importing this file puts `KLOR` and every framework class in place. */
export * from "#lib/api";
export * from "#lib/core";
export * from "#lib/datetimeutils";
export * from "#lib/services";
export * from "#lib/utils";
