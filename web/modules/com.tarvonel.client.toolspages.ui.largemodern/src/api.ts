/** The parts of the tools' screens: package "com.tarvonel.client.toolspages.ui.largemodern.api". */
export { confirm, type DetailedConflict } from "#modules/com.tarvonel.client.toolspages/src/screens";
export * from "./api/conflict-resolve-box.ts";
export * from "./api/tools-panel.ts";
