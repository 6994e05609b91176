/** What the console asks: package "com.tarvonel.client.offline.sal.model.dpxconsole.operations". */
export * from "./dpxconsoleoperations/get-app-info.ts";
export * from "./dpxconsoleoperations/session.ts";
