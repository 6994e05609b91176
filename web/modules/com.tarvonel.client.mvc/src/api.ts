/** How screens ask and how features answer: package "com.tarvonel.client.mvc.api". */
export * from "./api/command.ts";
export * from "./api/operation.ts";
export * from "./api/request.ts";
export * from "./api/responder.ts";
