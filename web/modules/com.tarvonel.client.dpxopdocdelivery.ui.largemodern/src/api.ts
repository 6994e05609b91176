/** Package "com.tarvonel.client.dpxopdocdelivery.ui.largemodern.api". */
export * from "./api/signature-dialog.ts";
