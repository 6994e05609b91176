/**
 * The explorer's screens. `app/` is the page itself, and `ui/root/` switches between the screens. The main screen has the tree
 * (`ui/ibtree/`) and beside it the chosen record (`ui/record/`), with a tab for a machine's measurements (`ui/recordDetails/`).
 * The actions for the chosen node are in `actions/`.
 */
import { ModuleActivator } from "#lib/api";
import { KLOR } from "#lib/utils";
import { addStyles } from "#toolkit/theme/styles";
import "./app/application.ts";
import "./commands.ts";
import phone from "./ui/contentarea/phone.css?inline";
import upright from "./ui/contentarea/upright.css?inline";
import home from "./ui/home/home.css?inline";
import search from "./ui/ibSearch/search.css?inline";
import moving from "./ui/ibtree/moving.css?inline";
import tree from "./ui/ibtree/tree.css?inline";
import "./ui/klorPopup/popup-message.ts";
import "./ui/lookup/lookup-container.ts";
import progress from "./ui/progress/progress.css?inline";
import record from "./ui/record/record.css?inline";
import attributes from "./ui/recordDetails/attributes.css?inline";
import dialogs from "./ui/root/dialogs.css?inline";

declare module "#lib/utils" {
  interface Klor {
    /** "embedded" if the explorer runs in the application's window. */
    appType?: string;
  }
}

class Module extends ModuleActivator {
  /** Screens use it to find the module's pictures. */
  static instance: Module;

  constructor() {
    super();
    Module.instance = this;
  }

  override initialize(): void {
    KLOR.appType = KLOR.getClient().getApplicationParameter<string>("app-type") || "external";
    for (const css of [home, tree, moving, record, attributes, dialogs, search, progress, upright, phone])
      addStyles(css);
  }
}

KLOR.Package("com.tarvonel.client.asterwell.impl").Class("Module", Module);
