/** Records and their pages on phones. */
import { ModuleActivator } from "#lib/api";
import { KLOR } from "#lib/utils";
import { watchClosedPages } from "#modules/com.tarvonel.client.dpxdelivery/src/screens/edit";
import { addStyles } from "#toolkit/theme/styles";
import "./api.ts";
import "./attachments/attachment-document-view.ts";
import "./editview.ts";
import "./homeview.ts";
import "./lookup/lookup-view.ts";
import attachments from "./attachments.css?inline";
import editPage from "./edit-page.css?inline";
import homeview from "./homeview.css?inline";

/**
 * The views register themselves when their files are imported above, so only the styles and the
 * watch on closed pages are left to do here.
 */
class Module extends ModuleActivator {
  override initialize(): void {
    // With "?inline", the imports deliver the CSS as strings, which have no effect on the page
    // until they are added.
    for (const css of [attachments, editPage, homeview]) addStyles(css);
    watchClosedPages();
  }
}

KLOR.Package("com.tarvonel.client.dpxdelivery.ui.phone.impl").Class("Module", Module);
