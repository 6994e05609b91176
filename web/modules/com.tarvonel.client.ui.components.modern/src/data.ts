export * from "#toolkit/touch/data";
