/** The parts that transaction screens share, as the package "com.tarvonel.client.dpxdelivery.ui.largemodern.api". */
import {
  defineEditors,
  SectionBuilderPlugin,
  SectionDetails,
} from "#modules/com.tarvonel.client.dpxdelivery/src/screens/fields";
import { define } from "#toolkit/toolkit";

export * from "#modules/com.tarvonel.client.dpxdelivery/src/screens";
export * from "#modules/com.tarvonel.client.dpxdelivery/src/screens/fields";
export type * from "#modules/com.tarvonel.client.dpxdelivery/src/screens/hosts";
export * from "./api/choice-group-editors.ts";
export * from "./api/delivery-details.ts";
export * from "./api/detail-section.ts";
export * from "./api/menu-buttons.ts";

const api = "com.tarvonel.client.dpxdelivery.ui.largemodern.api";
defineEditors(api);
define(`${api}.SectionBuilderPlugin`, "dpx.delivery.sectionbuilder", SectionBuilderPlugin);
define(`${api}.SectionDetails`, "dpx.delivery.sectiondetails", SectionDetails);
