/** How screens send requests and features answer them: package "com.tarvonel.client.mvc.api". */
export * from "./api/command.ts";
export * from "./api/operation.ts";
export * from "./api/request.ts";
export * from "./api/responder.ts";
export * from "./api/told-callers.ts";
