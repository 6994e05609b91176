/*
 * Runs the wizard engine and the steps of its menus against a started org and the device of one
 * technician, which all tests share. Most tests load a menu through a fresh engine, tap a step by
 * its name, and then check what came of it: commands to the device, rows in its database, calls to
 * the org's services, or an opened app. Rows and settings that a test changes stay for those after
 * it unless it undoes them, so the order of the tests matters.
 */
import { afterAll, afterEach, beforeAll, describe, expect, it, vi } from "vitest";
import type { Event } from "#lib/api";
import { type Manifest, Module } from "#lib/core";
import { KLOR } from "#lib/utils";
import { Technician } from "#modules/com.tarvonel.client.dpxdelivery/src/testing/technician";
import { type AbstractClient, Facade } from "#modules/com.tarvonel.client.offline.sal.model/src/nativeservice";
import { Data, SyncData } from "#modules/com.tarvonel.client.offline.sal.model/src/utils";
import type { RecordData } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/data/writing/column-values";
import { storeAttachment } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/files/store-attachment";
import { type Org, startOrg } from "#org/org";
import { Refusal } from "#org/refusal";
import manifest from "../manifest/module.json" with { type: "json" };
import { DeliveryEngineImpl, type WizardInfoModel } from "./engine.ts";
import "./module.ts";

/**
 * Several expectations rest on the data of this order: its number WO-00001, its customer
 * 001000000000001AAA, and the two machines that the tree view gets.
 */
const ORDER = "a0W000000000001EAA";
const CLOSED_ORDER = "a0W000000000009EAA";
const ORDER_WITHOUT_CUSTOMER = "a0W000000000005EAA";

let org: Org;
let technician: Technician;

/** Called when a step opens another app of the console. */
const launchConsoleApp = vi.fn();

beforeAll(async () => {
  org = await startOrg();
  technician = await Technician.start(org);
  // Steps that open another app call this on the application, so they end in the mock and a test
  // can read the app's name and options.
  Object.assign(technician.device.application, { launchConsoleApp });
  const module = new Module(KLOR.getClient(), manifest as Manifest);
  module.resolveDefinitions();
});
afterEach(() => {
  vi.restoreAllMocks();
  // The mock is made once for the whole file. Without this, `opens` would count the calls of
  // earlier tests and return the first of them.
  launchConsoleApp.mockClear();
  // Tests may leave the device offline or refusing commands, and this undoes both. Mishaps, web
  // services and own code of the org aren't reset here, so a test that sets them takes them away
  // itself.
  technician.device.isConnected = true;
  technician.device.refused = undefined;
});
afterAll(async () => {
  await technician.stop();
  await org.stop();
});

/** Loads the menu as a page does: prepares an engine, and asks it once it is ready. */
async function menuOf(recordId: string): Promise<WizardInfoModel> {
  const engine = new DeliveryEngineImpl();
  // Bound before the update, or the event could pass unheard. A failed request fires no
  // "DATA_LOADED" although `update` still resolves, so `loaded` would then stay pending and the
  // test would time out.
  const loaded = new Promise<WizardInfoModel>((resolve) =>
    engine.getEventBus().bind("DATA_LOADED", ({ data }: Event<WizardInfoModel>) => resolve(data!)),
  );
  // Passing `onReady` keeps the engine from drawing its own screen and from taking the record from
  // the page's address. The record is given to `update` instead.
  await engine.initAsync({ handler: () => engine.run({ onReady: { handler: () => {} } }) });
  await engine.update(recordId);
  return loaded;
}

/** The menu as text, with disabled steps in brackets. */
function textOf(menu: WizardInfoModel): Record<string, string> {
  // Wizards of the same name would collapse into one entry, with the last one winning. Step names
  // are joined in menu order, so a wrong order of steps fails a comparison, while `toEqual`
  // ignores the order of the wizards.
  return Object.fromEntries(
    menu.getWizards().map((wizard) => {
      const steps = wizard.getActions().map((step) => (step.enabled ? step.getName() : `(${step.getName()})`));
      return [wizard.getName(), steps.join(", ")];
    }),
  );
}

/** Taps a step in the menu of the record. */
async function tap(recordId: string, name: string): Promise<unknown> {
  const steps = (await menuOf(recordId)).getWizards().flatMap((wizard) => wizard.getActions());
  const runner = KLOR.getClient().getServiceInstance("com.tarvonel.client.dpw.platformspecifics")!;
  // The first step of that name in any wizard is taken, and whether it is enabled isn't looked at.
  // The result is the runner's own promise, so a step that fails rejects here.
  return runner.performAction(steps.find((step) => step.getName() === name)!);
}

/** Records the commands that the device gets from here on. */
function hearCommands(): (type: string, detail: string) => string[] {
  const client = KLOR.Package("com.tarvonel.client.nativeservice")["Client"] as typeof AbstractClient;
  // The spy still passes each command on, so the device goes on working. It lasts until
  // `afterEach` restores the mocks.
  const execute = vi.spyOn(client, "execute");
  return (type, detail) => {
    const commands = execute.mock.calls.filter(([command]) => command.type === type);
    return commands.map(([{ parameters }]) => String(parameters![detail]));
  };
}

const ALWAYS = "Edit work order, Price work order, Checklists";
const LATER = "Follow-up order, Order parts again";
const ONLINE = "Order in the CRM, Check entitlement";

// A step that the record doesn't qualify for stays in the menu in brackets, but a wizard that
// doesn't apply is missing altogether: "After closing" appears for the closed order alone, and an
// extra wizard elsewhere would fail the comparison.
it.each([
  ["an open order", ORDER, { Visit: `${ALWAYS}, Service report, ${LATER}, Customer page, ${ONLINE}` }],
  [
    "a closed order",
    CLOSED_ORDER,
    {
      Visit: `${ALWAYS}, (Service report), ${LATER}, Customer page, ${ONLINE}`,
      "After closing": "Reopen, Send to billing",
    },
  ],
  [
    "an order without a customer",
    ORDER_WITHOUT_CUSTOMER,
    { Visit: `${ALWAYS}, (Service report), ${LATER}, (Customer page), ${ONLINE}` },
  ],
])("offers what %s qualifies for", async (_, recordId, menu) => {
  expect(textOf(await menuOf(recordId))).toEqual(menu);
});

it("offers wizards in their order, also where a condition is missing, and with names that are safe to show", async () => {
  // The sequences are stored as text but count as numbers: 3, 20, 100, and the empty one last.
  // Sorted as text, 100 would come before 20 and 20 before 3. The rows are inserted in yet another
  // order, so that insertion order can't pass either.
  const rows = [
    ["20", "Third"],
    ["", "Last"],
    ["3", "<b>Second"],
    ["100", "Fourth"],
  ];
  for (const [sequence, name] of rows) {
    technician.device.run(
      `INSERT INTO SFWizard (wizard_id, wizard_name, object_name, sequence, expression_id)
       VALUES ('WZ_${sequence}', '${name}', 'Contact', '${sequence}', 'EXP_LOST')`,
    );
  }
  const [contact] = technician.device.read<{ Id: string }>("SELECT Id FROM Contact");
  // `Object.keys` is compared as a list because the order matters here. "Person" is the wizard
  // that contacts have already, and the markup in "Second" arrives escaped.
  expect(Object.keys(textOf(await menuOf(contact!.Id)))).toEqual([
    "Person",
    "&lt;b&gt;Second",
    "Third",
    "Fourth",
    "Last",
  ]);
});

it("answers each load once, and keeps what it has when one fails", async () => {
  const engine = new DeliveryEngineImpl();
  const heard = vi.fn();
  engine.getEventBus().bind("DATA_LOADED", heard);
  // Preparing the engine twice must not make it answer twice: the one successful update below has
  // to fire one event, not two.
  for (let load = 0; load < 2; load++) await engine.initAsync({ handler: () => {} });
  await engine.update(ORDER);
  // This request fails, so no event is fired and the model isn't refilled. One event and the one
  // wizard of the first answer remain, hence [1, 1].
  await engine.update("no record");
  expect([heard.mock.calls.length, engine.getDataModel().getWizards().length]).toEqual([1, 1]);
});

describe("a step of the org's own", () => {
  it("fails with the words of the service that refuses", async () => {
    await expect(tap(CLOSED_ORDER, "Send to billing")).rejects.toEqual({ text: "Billing is closed.", type: "ERROR" });
  });

  it("isn't done when a foreign network answers in the org's place", async () => {
    org.switches.mishaps.push({ kind: "foreign network" });
    const lost = { text: expect.stringContaining("connectivity lost"), type: "INFO" };
    const refused = expect(tap(ORDER, "Check entitlement")).rejects.toEqual(lost);
    // The mishap goes once the step has settled, whether or not the expectation held, so that it
    // doesn't reach the next test.
    await refused.finally(() => org.switches.mishaps.pop());
  });

  it("lets the org change the record, and fetches it anew with the contract that covers it", async () => {
    const service = "DemoService.CheckEntitlement";
    const usual = org.webServices[service]!;
    // Wraps the usual service, so that its own change to the order is made first and the contract
    // is added to it. The original is put back further down.
    org.webServices[service] = async (id, crm) => {
      await usual(id, crm);
      const contract = { ZAVAZ__Service_Order__c: id, ZAVAZ__Service_Contract__c: "a4C000000000001EAA" };
      crm.forPrograms.insert("ZAVAZ__Entitlement_History__c", contract);
    };
    // Listening starts before the tap, because the sync that the step sets off could otherwise end
    // unheard.
    const isSynced = technician.device.hears("SYNC_COMPLETED");
    await tap(ORDER, "Check entitlement");
    expect(org.webServiceCalls.at(-1)).toEqual({ service, recordId: ORDER });
    await isSynced;
    org.webServices[service] = usual;
    // The join gives a row only if both the order and the new history line have come to the
    // device, so one query proves that both were fetched.
    const query = `SELECT ZAVAZ__Is_Entitlement_Performed__c AS done, ZAVAZ__Service_Contract__c AS contract
      FROM ZAVAZ__Service_Order__c AS served JOIN ZAVAZ__Entitlement_History__c ON ZAVAZ__Service_Order__c = served.Id
      WHERE served.Id = '${ORDER}'`;
    expect(technician.device.read(query)).toEqual([{ done: "true", contract: "a4C000000000001EAA" }]);
  });

  it("has the changes of the org fetched after a sync that is running", async () => {
    const { manager } = technician.device;
    // Not awaited, since the step has to be tapped while this sync is under way. It is held by the
    // pause until the step is done; a step that waited for the sync to end would hang here.
    const isSynced = technician.sync();
    manager.pauseSync(false);
    await tap(ORDER, "Check entitlement");
    manager.resumeSync();
    expect(await isSynced).toBe(true);
    // The fetch that follows is a sync of its own, which begins some time after the first has
    // ended. The short interval is there to catch it while it runs, and the next line waits for
    // its end so that it doesn't reach into the next test.
    await expect.poll(() => manager.getSyncType(), { interval: 1, timeout: 30_000 }).toBe("AGGRESSIVE");
    await technician.device.hears("SYNC_COMPLETED");
  });

  it("works on what the technician has just done, and on nothing that can't be sent", async () => {
    const field = "ZAVAZ__Problem_Description__c";
    const seen: unknown[] = [];
    // The service notes what the org holds at the moment it is called. `seen` therefore shows both
    // whether the step got through and whether the technician's change had arrived before it.
    org.webServices["DemoService.CheckEntitlement"] = (id, crm) => void seen.push(crm.find(id)?.[field]);
    const order = await Data.getRecord({ Id: ORDER });
    order.setValue(field, "Pump replaced");
    const { change } = await order.writeRecord();
    await SyncData.writeSyncRecords({ updateRecords: [change!] });
    const neverSent = "a0W_local_1";
    // The order is put into the table without an entry in the sync log, so no sync would send it,
    // and the steps must refuse it.
    technician.device.run(`INSERT INTO ZAVAZ__Service_Order__c (Id) VALUES ('${neverSent}')`);
    const refusal = { text: expect.stringContaining("have not reached the server"), type: "INFO" };

    // With the sync broken, the changed description can't reach the org, and the step must be
    // refused before its service is called. That is why `seen` is still empty after the three
    // refusals.
    org.switches.mishaps.push({ kind: "broken", on: "ONE_CALL_SYNC" });
    await expect(tap(ORDER, "Check entitlement")).rejects.toEqual(refusal);
    org.switches.mishaps.pop();
    for (const step of ["Check entitlement", "Order in the CRM"]) {
      await expect(tap(neverSent, step)).rejects.toEqual(refusal);
    }
    expect(seen).toEqual([]);
    org.switches.mishaps.push({ kind: "broken", on: "SYNC_CHECKLIST_DATA" }); // by then the change has arrived
    // This sync fails too, but only at a later stage, and the step goes ahead because its data is
    // already in the org.
    await tap(ORDER, "Check entitlement");
    org.switches.mishaps.pop();
    expect(seen).toEqual(["Pump replaced"]);

    const part = "a0L000000000001EAA";
    const quantity = "ZAVAZ__Actual_Quantity2__c";
    // Now the change is on a line of the order and not on the order itself. The step must have
    // that sent first as well, so the service sees 17.
    org.webServices["DemoService.CheckEntitlement"] = (_, crm) => void seen.push(crm.find(part)?.[quantity]);
    const page = await technician.open("LINE_EDIT", part);
    page.type(quantity, 17);
    await page.save();
    page.close();
    await tap(ORDER, "Check entitlement");
    expect(seen).toEqual(["Pump replaced", 17]);
    delete org.webServices["DemoService.CheckEntitlement"];
  });

  it("begins at once while only photos wait, or what the technician has to decide about", async () => {
    await storeAttachment({ Id: "00P_local_1", recordId: CLOSED_ORDER, name: "Pump.jpg", file: "pump.jpg" });
    // An entry in both the log and the conflicts stands for a change that waits for the
    // technician's decision. A sync couldn't send it, so the step must not start one.
    technician.device.run(`INSERT INTO ClientSyncLog (Id, operation) VALUES ('${CLOSED_ORDER}', 'update')`);
    technician.device.run(`INSERT INTO ClientSyncConflict (Id, operation) VALUES ('${CLOSED_ORDER}', 'update')`);
    const startSync = vi.spyOn(technician.device.manager, "startSync");
    // The refusal comes from the service itself, which proves that the step got as far as calling
    // it.
    await expect(tap(CLOSED_ORDER, "Send to billing")).rejects.toMatchObject({ text: "Billing is closed." });
    expect(startSync).not.toHaveBeenCalled();
    for (const log of ["ClientSyncLog", "ClientSyncConflict"]) technician.device.run(`DELETE FROM ${log}`);
  });

  it("first sends a new line again that the org has refused", async () => {
    // Reads the log at the moment of the call. The service calls it too, so its last result shows
    // what was still unsent when the step reached the org.
    const unsent = vi.fn(() => technician.device.read("SELECT Id FROM ClientSyncLog"));
    org.webServices["DemoService.CheckEntitlement"] = () => void unsent();
    const type = "ZAVAZ__Service_Order_Line__c";
    const data = { ZAVAZ__Service_Order__c: ORDER, ZAVAZ__Line_Type__c: "Parts" } as RecordData;
    const { change } = await Data.writeRecord({ data, type, parentId: ORDER });
    await SyncData.writeSyncRecords({ insertRecords: [change!] });
    // Refuses the new line during the first sync, which leaves it in the log: one entry. The
    // refusal is then lifted, and the tap has to send the line before it calls the service, which
    // finds the log empty.
    org.ownCode.push(({ object }) => {
      if (object === type) throw new Refusal(400, "Somebody else is saving the order");
    });
    await technician.sync();
    org.ownCode.pop();
    expect(unsent()).toHaveLength(1);
    await tap(ORDER, "Check entitlement");
    expect(unsent).toHaveLastReturnedWith([]);
    delete org.webServices["DemoService.CheckEntitlement"];
  });

  it("opens addresses, those of the org only with a connection", async () => {
    const heard = hearCommands();
    await tap(ORDER, "Order in the CRM");
    // The customer page lies outside the org and opens even now, whereas the order page is an
    // address within the org and is refused below.
    technician.device.isConnected = false;
    await tap(ORDER, "Customer page");
    expect(heard("BROWSER", "link")).toEqual([
      `/order-page?id=${ORDER}`,
      "https://customers.demo.example/orders?order=WO-00001&from=device",
    ]);
    const lost = { text: expect.stringContaining("connectivity lost"), type: "INFO" };
    await expect(tap(ORDER, "Order in the CRM")).rejects.toEqual(lost);
    await expect(tap(ORDER, "Check entitlement")).rejects.toEqual(lost);
    technician.device.refused = "BROWSER";
    const missing = { text: expect.stringContaining("The application does not exist"), type: "INFO" };
    await expect(tap(ORDER, "Customer page")).rejects.toEqual(missing);
  });

  it("hands over values so that they arrive as they are", async () => {
    for (const step of ["CA_PAGE", "CA_CHECK"]) {
      technician.device.run(`DELETE FROM CustomActionParams WHERE DispatchProcessId = '${step}'`);
      // Covers each kind of value: a literal with characters that need escaping, a parameter
      // without a name, which is dropped, two placeholders in different letter case, a field whose
      // name differs in case from the real one, and a field that doesn't exist, which arrives
      // empty.
      technician.device.run(
        `INSERT INTO CustomActionParams (DispatchProcessId, ParameterName, ParameterType, ParameterValue) VALUES
         ('${step}', 'site', 'Value', 'A&B=<1>'), ('${step}', '', 'Value', 'nobody'),
         ('${step}', 'user', 'Value', 'klor.username'), ('${step}', 'order', 'Value', 'KLOR.GearlensWorkOrderId'),
         ('${step}', 'customer', 'Field Name', 'zavaz__COMPANY__c'), ('${step}', 'none', 'Field Name', 'Nothing')`,
      );
    }
    // The address now has a query of its own, so the values must be appended with "&". A second
    // "?" would cut them off in the split below.
    technician.device.run(
      "UPDATE SFWizardComponent SET customUrl = customUrl || '?from=a' WHERE process_id = 'CA_PAGE'",
    );
    const heard = hearCommands();
    await tap(ORDER, "Customer page");
    const [address, values] = heard("BROWSER", "link")[0]!.split("?");
    expect(address).toBe("https://customers.demo.example/orders");
    // `URLSearchParams` decodes the values, so "A&B=<1>" comes out whole only if it was encoded in
    // the link. Unencoded, it would break at the "&".
    expect([...new URLSearchParams(values)]).toEqual([
      ["from", "a"],
      ["site", "A&B=<1>"],
      ["user", "tech@demo.example"],
      ["order", ORDER],
      ["customer", "001000000000001AAA"],
      ["none", ""],
    ]);

    await tap(ORDER, "Check entitlement");
    const envelope = heard("HTTP", "data").find((data) => data.includes("CheckEntitlement"));
    // The same value is escaped for XML here, not for an address. The record travels as a pair of
    // its id and its object name.
    expect(envelope).toContain(
      `<stringMap><key>key</key><value1>${ORDER}</value1><value>ZAVAZ__Service_Order__c</value></stringMap>` +
        "<valueMap><value>A&amp;B=&lt;1&gt;</value><key>site</key><valueMap></valueMap><values></values></valueMap>",
    );
  });

  it.each([
    ["its configuration can't be read", "FROM SFWizardComponent WHERE process_id", "Process not found"],
    ["its values can't be read", "FROM CustomActionParams", "Unable to determine parameters."],
    ["nobody can tell who is signed in", "getUserInfo", "Unknown Exception during WS call."],
    ["the service can't be reached", "/services/Soap/", "Unable to make request"],
  ])("says that %s", async (_, refused, text) => {
    // The refusal is already in force when `tap` loads the menu, so each text has to match
    // something that only the step does, not the loading.
    technician.device.refused = refused;
    await expect(tap(ORDER, "Check entitlement")).rejects.toEqual({
      text: expect.stringContaining(text),
      type: expect.stringMatching(/^(ERROR|INFO)$/),
    });
  });
});

describe("a step of the technician's own work", () => {
  const shown: string[] = [];
  beforeAll(() => {
    const notifyApplicationError = ({ message }: { message: string }) => void shown.push(message);
    Object.assign(technician.device.application, { getApplicationErrorHandler: () => ({ notifyApplicationError }) });
  });

  /** Taps a step, and returns the app that it has opened with its options, or the error message. */
  async function opens(recordId: string, name: string): Promise<unknown[]> {
    // Emptied in place, because the error handler above keeps pushing into this same array.
    shown.length = 0;
    await tap(recordId, name);
    // The runner's promise may resolve before the app opens or the error shows, so this waits for
    // one of the two. Calls of the app aren't cleared here: a test that uses `opens` twice must
    // not launch an app the first time.
    await vi.waitFor(() => expect(launchConsoleApp.mock.calls.length + shown.length).toBe(1));
    return launchConsoleApp.mock.calls[0] ?? shown;
  }

  it.each([
    ["Edit work order", "dpxdelivery", { KLOR_processId: "WO_EDIT", KLOR_recordId: ORDER }],
    ["Checklists", "dpxdelivery", { KLOR_action: "CHECKLIST", KLOR_recordId: ORDER }],
    ["Service report", "dpxopdocdelivery", { KLOR_processId: "WO_REPORT", KLOR_recordId: ORDER }],
  ])("goes on in a page: %s", async (name, app, options) => {
    expect(await opens(ORDER, name)).toEqual([app, expect.objectContaining(options)]);
  });

  it("keeps a report that the device can make, and lets the next sync take it to the org", async () => {
    const { files } = technician.device;
    files.set("{ReportDirectory}/Visit.1.pdf", "%PDF");
    const report = { execute: async () => ({ success: true, fileLocation: "{ReportDirectory}/Visit.1.pdf" }) };
    vi.spyOn(Facade, "createReportRequest").mockReturnValue(report as never);
    // Makes the step try a report on the device before it turns to a page. It isn't taken back, so
    // it holds for the tests below too.
    KLOR.getClient().addApplicationParameter("client-type", "laptop");
    // The photo stored by an earlier test has the id 00P_local_1. It doesn't begin with "local_",
    // so it isn't counted here.
    const stored = "SELECT name, parent_id, content_length, file_path FROM SFAttachments WHERE Id LIKE 'local_%'";
    // during a sync, changes are logged for the next one
    const waiting = `SELECT Id FROM (SELECT Id FROM ClientSyncLog UNION SELECT Id FROM ClientSuccSyncLog)
      WHERE Id LIKE 'local_%'`;

    technician.device.refused = "COPY";
    expect(await opens(ORDER, "Service report")).toEqual(['The document "Service Report" could not be stored']);
    // The copy now succeeds but the file's size can't be read. The report is kept all the same,
    // with an empty `content_length`.
    technician.device.refused = "INFO";
    // `opens` would time out here, since a stored report neither launches an app nor shows an
    // error. The row in the database is awaited instead.
    await tap(ORDER, "Service report");
    const [row] = await vi.waitUntil(() => {
      const rows = technician.device.read<{ file_path: string }>(stored);
      return rows.length > 0 && rows;
    });
    expect(row).toMatchObject({ name: "Service Report.pdf", parent_id: ORDER, content_length: "" });
    // Digits are put before the last extension, so "Visit.1.pdf" keeps its inner dot and gets a
    // new name in the upload directory.
    expect(row!.file_path).toMatch(/^{UploadDirectory}\/Visit\.1\d+\.pdf$/);
    expect(files.get(row!.file_path)).toBe("%PDF");
    expect(technician.device.read(waiting)).toHaveLength(1);
    expect(launchConsoleApp).not.toHaveBeenCalled();
  });

  it("goes on in a page if the device answers that it has made no report", async () => {
    // The device's answer may be text and an empty list. "False" is a non-empty string and so
    // truthy in JavaScript, yet it has to count as no report.
    const report = { execute: async () => ({ success: "False", fileLocation: [] }) };
    KLOR.getClient().addApplicationParameter("client-type", "laptop");
    vi.spyOn(Facade, "createReportRequest").mockReturnValue(report as never);
    expect(await opens(ORDER, "Service report")).toEqual(["dpxopdocdelivery", expect.anything()]);
  });

  it("says why the record is not ready for a document", async () => {
    const showMessage = vi.fn();
    Object.assign(technician.device.application, { getApplicationMessageUIHandler: () => ({ showMessage }) });
    // The wizard still offers the step for this open order, but the document's process now has a
    // condition of its own that the order doesn't meet. The step therefore ends in a message.
    technician.device.run(`UPDATE SFProcessComponent SET expression_id = 'EXP_CLOSED' WHERE Id = 'C_WO_REPORT'`);
    await tap(ORDER, "Service report");
    const text = expect.stringContaining("does not meet the qualification criteria");
    await vi.waitFor(() => expect(showMessage).toHaveBeenCalledWith({ type: "ERROR", text }));
    expect(launchConsoleApp).not.toHaveBeenCalled();
  });

  it("says that its process is not on the device", async () => {
    // Both processes stay deleted, so tests that need them have to come before this one.
    technician.device.run("DELETE FROM SFProcess WHERE process_unique_id IN ('WO_EDIT', 'WO_REPORT')");
    for (const name of ["Edit work order", "Service report"]) {
      expect(await opens(ORDER, name)).toEqual(["Process not found; check your configuration"]);
    }
  });
});

describe("beside the explorer of the installed base", () => {
  // Both are needed for the tests below: the parameter says that the explorer is there, and the
  // row names the object that it looks after. Only the parameter is taken back afterwards.
  beforeAll(() => {
    KLOR.getClient().addApplicationParameter("InstallBase", true);
    technician.device.run("INSERT INTO InstallBaseObject (Object_Name) VALUES ('ZAVAZ__Installed_Product__c')");
  });
  afterAll(() => KLOR.getClient().addApplicationParameter("InstallBase", undefined));

  it("an order shows the machines that are worked on there", async () => {
    const heard = hearCommands();
    await tap(ORDER, "Open tree view");
    // The message is sent some time after the tap, so it is awaited. `waitUntil` returns the list
    // itself once it isn't empty.
    const [message] = await vi.waitUntil(() => {
      const messages = heard("SENDEXTERNAL", "externalRequest");
      return messages.length > 0 && messages;
    });
    expect(JSON.parse(message!)).toEqual({
      action: "VIEW",
      recordIds: ["a0I000000000001EAA", "a0I000000000003EAA"],
      object: "ZAVAZ__Service_Order__c",
      sourceRecordName: "WO-00001",
    });
  });

  it("machines are changed there and not in steps", async () => {
    const machine = technician.device.read<{ Id: string }>("SELECT Id FROM ZAVAZ__Installed_Product__c LIMIT 1")[0]!.Id;
    // The tree view comes in a wizard of its own, while the step that edits the machine stays
    // visible but disabled.
    expect(textOf(await menuOf(machine))).toEqual({
      Gearlens: "Open tree view",
      Machine: "(Edit installed product)",
    });
  });
});
