/** What tablet screens derive from: package "com.tarvonel.client.dpxconsole.ui.largemodern.console". */
export * from "./console/concrete-console-app.ts";
export * from "./console/view.ts";
