/** Requests that the web view itself sends to the CRM server: package "com.tarvonel.client.sal.impl". */
export * from "./impl/online-request.ts";
export * from "./impl/runtime-mode.ts";
export * from "./impl/service-manager.ts";
export * from "./impl/soap-request.ts";
