/** Operations for the console: package "com.tarvonel.client.offline.sal.model.dpxconsole.operations". */
export * from "./dpxconsoleoperations/get-app-info.ts";
export type * from "./dpxconsoleoperations/requests.ts";
export * from "./dpxconsoleoperations/session.ts";
