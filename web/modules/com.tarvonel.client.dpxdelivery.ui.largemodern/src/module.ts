/** Records and their transactions on tablets and laptops. */
import { ModuleActivator } from "#lib/api";
import { KLOR } from "#lib/utils";
import { watchClosedPages } from "#modules/com.tarvonel.client.dpxdelivery/src/screens/edit";
import { addStyles } from "#toolkit/theme/styles";
import "./api.ts";
import "./attachments.ts";
import "./checklisthomeview.ts";
import "./checklistview.ts";
import "./columndeffactory.ts";
import "./completedchecklistview.ts";
import "./editview.ts";
import "./history.ts";
import "./homeview.ts";
import "./lookupview.ts";
import "./slaclock.ts";
import attachments from "./attachments.css?inline";
import checklists from "./checklists.css?inline";
import editview from "./editview.css?inline";
import earlierOrders from "./history.css?inline";
import homeview from "./homeview.css?inline";
import lines from "./lines.css?inline";
import lookupview from "./lookupview.css?inline";
import pages from "./pages.css?inline";
import slaclock from "./slaclock.css?inline";

/**
 * Connects the parts of the module at its start. The imports without a name are there for their
 * side effects, such as the clock's class registering itself, so removing one that looks unused
 * can take a component away. The style sheets are imported as text and have no effect until
 * initialize() adds them.
 */
class Module extends ModuleActivator {
  override initialize(): void {
    const sections = [pages, lines, attachments, earlierOrders, slaclock];
    // Keeps the order of the lists, sections before views, which can matter where equally specific
    // rules clash.
    for (const css of [...sections, homeview, editview, lookupview, checklists]) addStyles(css);
    watchClosedPages();
  }
}

KLOR.Package("com.tarvonel.client.dpxdelivery.ui.largemodern.impl").Class("Module", Module);
