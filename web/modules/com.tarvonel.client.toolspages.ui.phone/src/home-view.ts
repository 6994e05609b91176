import { Event } from "#lib/api";
import { escapeMarkup, KLOR } from "#lib/utils";
import { countConflicts, syncManager, View } from "#modules/com.tarvonel.client.dpxconsole/src/screens";
import { Cache } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/cache";
import { findConnection } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/colleagues";
import { LOCATION_CONSENT } from "#modules/com.tarvonel.client.sync/src/synchronizer/sync-settings";
import {
  isSureToSignOut,
  mayInterruptSync,
  showConsent,
  storeConsent,
  tellOfWaitingChanges,
} from "#modules/com.tarvonel.client.toolspages/src/screens";
import { translate, translateWords } from "#toolkit/core/texts";
import { type Button, type CheckField, define, type Item } from "#toolkit/toolkit";
import { enableDebugger, hasDebugger } from "./debugger.ts";

const VERSIONS = "Client Version: {{version}}, Server Version: {{server_version}}";
const USER =
  "Signed into <span class='org'>{{environment}}</span> as <span class='org'>{{user_name}}</span><br/><span class='username'>{{user_login}}</span>";
const CONFLICTS = "Sync Conflicts ({{conflictCount}})";

/** The tools: buttons for syncs and conflicts, the consent to location tracking, the version and the user, and the sign-out. */
export class HomeView extends View {
  readonly enableDebugger = enableDebugger;
  readonly locationTrackingSetting = storeConsent;

  override ready(): void {
    const title = translate("IPAD006_TAG217", "Tools");
    this.setViewInfo({ windowTitle: title, backText: title, subTitle: "", hideContextMenu: true });
    this.add({
      xtype: "klor.verticalpanel",
      halign: "full",
      flex: 1,
      scrollable: "vertical",
      cls: "dpx-page",
      items: [
        leadsOn("", () => this.goToSyncConflictPage(), {
          id: "tools-conflicts-button",
          cls: "tools-to-conflicts",
          hidden: true,
        }),
        leadsOn(translate("IPAD006_TAG212", "Sync Status and Actions"), () => this.goToSyncPage()),
        ...(hasDebugger() ? [leadsOn("Debugger", () => void this.enableDebugger())] : []),
        panel(translate("IPAD006_TAG192", "Settings"), [
          {
            xtype: "klor.field.checkbox",
            id: "tools-settings-loc",
            label: translate("IPAD006_TAG155", "Enable Location Tracking"),
            labelAlign: "right",
            readOnly: true,
            listeners: { change: this.locationTrackingSetting },
          } as Item,
        ]),
        panel(translate("IPAD006_TAG137", "About"), [
          about(translate("IPAD006_TAG190", "Tarvonel Mobile for Android")),
          about("", "tools-version-label"),
          about("", "tools-user-label"),
        ]),
        {
          xtype: "klor.button",
          text: translate("IPAD006_TAG193", "Sign Out"),
          handler: () => void this.signOut(),
        },
      ],
    });
    void this.getProgramInformation();
  }

  override onShow(): void {
    if (this.down("#tools-settings-loc")) void this.getProgramInformation();
  }

  goToSyncPage(): void {
    this.changeView({ view: "synchome" });
  }

  goToSyncConflictPage(): void {
    this.changeView({ view: "syncconflict" });
  }

  async getProgramInformation(): Promise<void> {
    this.blockApplication();
    try {
      await this.#showInformation();
    } finally {
      this.unblockApplication();
    }
  }

  async #showInformation(): Promise<void> {
    const [information, conflictCount, consent] = await Promise.all([
      this.__application.getAppInfo(),
      countConflicts(),
      Cache.readFromDBCache(LOCATION_CONSENT),
    ]);
    if (this.isDestroyed) return;
    this.#showAbout({ ...information });
    this.#showConsent(consent);
    const conflicts = this.down<Button>("#tools-conflicts-button")!;
    conflicts.setText(KLOR.string.substitute(translate("IPAD006_TAG210", CONFLICTS), { conflictCount }));
    conflicts.setHidden(conflictCount === 0);
  }

  #showAbout(information: Record<string, string>): void {
    const { org_tag = "", org_type = "" } = information;
    const all = { ...information, environment: org_tag && translate(org_tag, org_type) };
    const escaped = Object.fromEntries(Object.entries(all).map(([name, text]) => [name, escapeMarkup(text ?? "")]));
    this.down("#tools-version-label")!.setHtml(translateWords(VERSIONS, escaped));
    this.down("#tools-user-label")!.setHtml(KLOR.string.substitute(translate("IPAD006_TAG195", USER), escaped));
  }

  /** A technician who was never asked counts as having agreed, as in the first sync on a phone. Only a tap stores a choice. */
  #showConsent(consent: unknown): void {
    const box = this.down<CheckField>("#tools-settings-loc")!;
    showConsent(box, (consent || "ALLOW") === "ALLOW");
    box.setReadOnly(false);
  }

  async signOut(): Promise<void> {
    const isSyncing = syncManager().getIsRunning();
    if (!(await mayInterruptSync())) return;
    const offline = "No Internet connection. You will not be able to sign back in.";
    const { __application: application } = this;
    const waiting = isSyncing ? "" : await tellOfWaitingChanges(application); // they have just read of it
    const warnings = [waiting, (await findConnection()) ? "" : translate("IPAD006_TAG167", offline)].filter(Boolean);
    if (warnings.length > 0 && !(await isSureToSignOut(warnings.join("<br><br>")))) return;
    application.triggerEvent(new Event("DPXCONSOLE.SIGNOUT", application, { request: null, responder: null }));
  }
}

function leadsOn(text: string, handler: () => void, more: { id?: string; cls?: string; hidden?: boolean } = {}) {
  const cls = `dpx-leads-on ${more.cls ?? ""}`.trim();
  return {
    xtype: "klor.button",
    iconCls: "icon-chevron-right",
    iconAlign: "right",
    text,
    handler,
    ...more,
    cls,
  } as Item;
}

function panel(title: string, items: Item[]): Item {
  const heading: Item = { xtype: "klor.label", cls: "x-legend", text: title };
  return { xtype: "klor.verticalpanel", halign: "full", cls: "dpx-panel", items: [heading, ...items] };
}

function about(text: string, id?: string): Item {
  return { xtype: "klor.label", cls: "tools-about", text, id };
}

define("com.tarvonel.client.toolspages.ui.phone.homeview.HomeView", "dpx.tools.home", HomeView);
