/** The tools' home screen, section by section. */

import { storeConsent } from "#modules/com.tarvonel.client.toolspages/src/screens";
import { translate, WITHOUT_TAG } from "#toolkit/core/texts";
import type { Item } from "#toolkit/toolkit";

/** The functions of the buttons. */
export interface ToolActions {
  startSync(type: "ONECALLSYNC" | "REPORTS" | "CONFIG" | "PURGE" | "INITIAL"): void;
  __resolveConflict(): void;
  signOut(): void;
  __viewApiKey(): void;
}

const LOCATION =
  "Allow this application to track your location. Your location may be reported to your administrator for variety of purposes, including job scheduling and work tracking.";
export const LOCATION_OFF = `${LOCATION} <br/> <br/> Location tracking is currently disabled by your operating system. To enable this feature, see your device privacy settings, then return to this screen and check the box below.`;

const T = (text: string, tag = WITHOUT_TAG) => translate(tag, text);
const label = (text: string, id?: string): Item => ({ xtype: "klor.label", text, id });
/** A value with its name above it. */
const fact = (name: string, value: Item): Item => ({
  xtype: "klor.verticalpanel",
  cls: "tools-fact",
  items: [{ xtype: "klor.label", cls: "tools-subheader", text: name }, value],
});
/** Several values, side by side if there is space. */
const facts = (...items: Item[]): Item => ({ xtype: "klor.horizontalpanel", cls: "tools-facts", items });
const button = (id: string, text: string, handler: () => void, more: { hidden?: boolean; cls?: string } = {}): Item =>
  ({ xtype: "klor.button", id, text, handler, ...more }) as Item;
const panel = (title: string, items: Item[][], itemId?: string): Item =>
  ({ xtype: "tools.navcontainertoolspanel", title, items, itemId }) as unknown as Item;

export function toolPanels(isLaptop: boolean, offersApiKey: boolean, actions: ToolActions): Item[] {
  const sync = [dataSync(actions), configSync(actions), purge(actions)];
  const end = [appReset(actions), about(isLaptop, offersApiKey, actions)];
  return isLaptop
    ? [...sync, locationTracking(), queue(actions), ...end]
    : [...sync, queue(actions), access(actions), ...end];
}

function dataSync(actions: ToolActions): Item {
  const about =
    "Data sync keeps your work orders, appointments and lists up to date. Data Sync runs according to a schedule set by your administrator; Use Sync Data Now to after resolving conflicts and to sync new or updated items.";
  const resolve = button("dataSyncResolveButton", T("Resolve"), actions.__resolveConflict, { hidden: true });
  return panel(
    T("Data Sync"),
    [
      [
        label(T(about)),
        { ...facts(...lastRun("data", "Last Sync", "IPAD006_TAG244"), resolve), id: "toolsHorizontalPanel" },
        { ...label("", "unsentInExplorer"), hidden: true },
      ],
      [button("dataSyncButton", T("Sync Data Now"), () => actions.startSync("ONECALLSYNC"))],
    ],
    "dataSyncTitle",
  );
}

function configSync(actions: ToolActions): Item {
  const about =
    "Config sync keeps forms, business rules, and actions up to date. You only need to use this option when instructed to do so by your administrator. You will be unable to use the application during this process.";
  return panel(T("Config Sync", "IPAD006_TAG237"), [
    [label(T(about)), facts(...lastRun("config", "Last Sync", "IPAD006_TAG244"))],
    [button("configSyncButton", T("Sync Config Now"), () => actions.startSync("CONFIG"))],
  ]);
}

function purge(actions: ToolActions): Item {
  const about =
    "Purging data removes old appointments and work orders from your device. They are not deleted from the server. You will be unable to use the application while purging.<br></br>An Internet connection is required to purge data.";
  return panel(T("Purge Data", "IPAD018_TAG106"), [
    [label(T(about, "IPAD006_TAG246")), facts(...lastRun("purge", "Last Purge", "IPAD006_TAG247"))],
    [button("purgeSyncButton", T("Purge Data Now"), () => actions.startSync("PURGE"))],
  ]);
}

function lastRun(kind: string, text: string, tag: string): Item[] {
  return [
    fact(T(text, tag), label("", `${kind}LastSync`)),
    fact(T("Status", "IPAD018_TAG003"), label("--", `${kind}SyncStatus`)),
  ];
}

function locationTracking(): Item {
  const box = {
    xtype: "klor.field.checkbox",
    id: "locationTrackingCheckBox",
    label: T("Allow this application to track your location."),
    labelAlign: "right",
    listeners: { change: storeConsent },
  };
  return panel(T("Location Tracking"), [[label(T(LOCATION), "locationTrackingText"), box as Item]]);
}

function queue(actions: ToolActions): Item {
  const about =
    "Quillsheets are sent to the server for processing then returned to work orders as .PDF attachments. Re-send unprocessed reports by tapping the button to the right.";
  return panel(T("Quillsheets Queue"), [
    [label(T(about)), facts(fact(T("Queue Status"), label("--", "srSyncStatus")))],
    [button("srSyncButton", T("Process Now"), () => actions.startSync("REPORTS"))],
  ]);
}

function access(actions: ToolActions): Item {
  const about = "Sign out ends your session with Tarvonel Mobile. You will need to sign in again to regain access.";
  return panel(T("Access"), [[label(T(about))], [button("signOutButton", T("Sign Out"), actions.signOut)]]);
}

function appReset(actions: ToolActions): Item {
  const about = "Resetting the app will remove all local data and settings and re-sync to the server.";
  return panel(T("App Reset"), [
    [label(T(about)), label(T("An Internet connection is required to reset the app."))],
    [button("resetAppButton", T("App Reset"), () => actions.startSync("INITIAL"), { cls: "x-danger-button" })],
  ]);
}

/** Laptops have no button to sign out. */
function about(isLaptop: boolean, offersApiKey: boolean, actions: ToolActions): Item {
  const change = 'To change the technician, end the program and start it with "SIGN_OUT=1 npm start".';
  const key = fact(T("API Key"), button("apiKeyButton", T("View API Key"), actions.__viewApiKey));
  return panel(T("About"), [
    [
      facts(
        fact(T("Version"), label("", "versionLabel")),
        fact(T("Server"), label("", "serverLabel")),
        fact(T("User ID"), label("", "userLabel")),
        fact(T("Username"), label("", "emailLabel")),
        ...(offersApiKey ? [key] : []),
      ),
      ...(isLaptop ? [label(T(change))] : []),
    ],
  ]);
}
