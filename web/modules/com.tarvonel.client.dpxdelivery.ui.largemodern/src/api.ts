/** What the screens of transactions share: package "com.tarvonel.client.dpxdelivery.ui.largemodern.api". */
export * from "./api/checkbox-editor.ts";
export * from "./api/choice-group-editors.ts";
export * from "./api/delivery-details.ts";
export * from "./api/detail-section.ts";
export * from "./api/editors.ts";
export * from "./api/field-taps.ts";
export type * from "./api/hosts.ts";
export * from "./api/lookup-editor.ts";
export * from "./api/menu-buttons.ts";
export * from "./api/open-record.ts";
export * from "./api/picklist-editors.ts";
export * from "./api/section-builder.ts";
export * from "./api/section-details.ts";
export * from "./api/transaction-view.ts";
