/** Single questions that screens ask the server outside any sync: methods of the sync manager. */
export { type PluginMethods, pluginMethods } from "./server-questions/plugin-methods.ts";
export type { Answer, Failure } from "./utils/request-base.ts";
