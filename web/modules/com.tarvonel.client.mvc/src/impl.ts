/** The named instances that wire a feature together: package "com.tarvonel.client.mvc.impl". */
export * from "./impl/controller.ts";
export * from "./impl/model.ts";
export * from "./impl/view.ts";
