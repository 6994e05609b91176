/** The parts that transaction screens on phones share, as the package "com.tarvonel.client.dpxdelivery.ui.phone.api". */
import { defineEditors } from "#modules/com.tarvonel.client.dpxdelivery/src/screens/fields";
import "./api/section-builder.ts";

export * from "./api/delivery-details.ts";

defineEditors("com.tarvonel.client.dpxdelivery.ui.phone.api");
