/** The one screen of the tablet console. */
export * from "./api/root-container.ts";
