export * from "#toolkit/shared/data";
