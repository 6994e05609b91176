export { type PluginMethods, pluginMethods } from "./syncserviceplugin/plugin-methods.ts";
export type { Answer, Failure } from "./syncserviceplugin/request-base.ts";
