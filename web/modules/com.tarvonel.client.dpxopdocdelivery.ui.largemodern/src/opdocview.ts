/** Package "com.tarvonel.client.dpxopdocdelivary.ui.largemodern.opdocview". */
export * from "./opdocview/op-doc-view.ts";
