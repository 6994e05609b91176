/** Dates and times of records, screens and logs: package "com.tarvonel.client.lib.datetimeutils". */
export * from "#lib/datetimeutils/datetime-util";
export * from "#lib/datetimeutils/duration";
