import "#modules/com.tarvonel.client.ui.components.modern/src/module";

export * from "#toolkit/testing/page";
