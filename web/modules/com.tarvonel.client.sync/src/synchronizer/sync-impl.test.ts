/*
 * Runs the synchronizer of a simulated device against a test org, from the first start to a purge.
 * All tests share one org, while each gets its own SyncDevice. Failures are brought about by
 * org.switches.mishaps for requests, device.refused for reads on the device and device.isConnected
 * for the connection. Tests wait for events with hears, answer dialogs by calling the synchronizer
 * as the user interface would, and then check the local database, cached values or the org.
 */
import { afterAll, afterEach, beforeAll, beforeEach, describe, expect, it, vi } from "vitest";
import { KLOR } from "#lib/utils";
import { Data, FieldSet, SyncData } from "#modules/com.tarvonel.client.offline.sal.model/src/utils";
import { SetupTableIdPrefixExtension } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/meta-data/object-maps";
import { insertInto, update } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/statements";
import { INCOMPLETE } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/sync-data/notices";
import { momentAt } from "#org/crm/times";
import { type Org, startOrg } from "#org/org";
import type { Mishap } from "#org/switches/mishaps";
import { showRecordErrors } from "../sync-manager/record-errors.ts";
import { speakAnotherLanguage } from "../testing/other-language.ts";
import { SyncDevice, USERNAME } from "../testing/sync-device.ts";
import { isConfigurationOld } from "./configuration-age.ts";
import { SyncSchedule } from "./schedule.ts";
import { SyncImpl } from "./sync-impl.ts";

/**
 * One shape for the data of several dialog events, which is why nearly all its fields are
 * optional.
 */
interface Dialog {
  syncType?: string;
  initialConn?: boolean;
  runningInitial: boolean;
  errorMessages?: string[];
  errorDetails?: string[];
  allowRetry?: boolean;
}

let org: Org;
let device: SyncDevice;

beforeAll(async () => {
  org = await startOrg();
});
afterAll(() => org.stop());

beforeEach(async () => {
  device = await SyncDevice.start(org);
});
// The org outlives each test, so its mishaps must be emptied here. The switches noProfile and
// newerConfiguration are put back by the tests that set them.
afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllGlobals();
  org.switches.mishaps = [];
  device.stop();
});

/** Starts the application; resolves when the console can open. */
function open() {
  // Listening begins before run(), so the event cannot be missed.
  const opened = device.hears<{ lastSync: { time?: string; user?: { UserLogin?: string } } }>(
    "SYNC_FINISHED_INITIALIZING",
  );
  device.synchronizer.run();
  return opened;
}

/** The database after a first sync. */
let filled: Buffer | undefined;

/** Fills the device as a first sync does, for an application that starts after that. */
async function fill(): Promise<void> {
  // Only the first call goes through a whole sync. Later ones reuse the copy, which is kept for
  // all tests of this module.
  if (!filled) {
    await open();
    await device.losePower(); // the page must not write anything after this
    filled = device.copy();
    device.restart();
  }
  // The device that made the copy takes it over as well, so each caller goes on from the same
  // database.
  device.takeOver(filled);
}

/** "Retry" reloads the page if the device couldn't be read. */
async function reopen() {
  // There is no page to reload here, so the replaced reloadPage only resolves the promise, and the
  // restart below takes the place of the reload.
  const reloading = new Promise<void>((reload) => vi.spyOn(KLOR, "reloadPage").mockImplementation(reload));
  device.synchronizer.failedErrorRetry();
  await reloading;
  device.restart();
  return open();
}

/** Counts the server's answers for which the device hasn't reported yet when it processed them. */
async function answersWithoutTimes(): Promise<unknown> {
  const missing = "ZAVAZ__Client_Response_Processing_Timestamp__c = null";
  const query = encodeURIComponent(`SELECT Id FROM ZAVAZ__KLOR_Job_Logs__c WHERE ${missing}`);
  // totalSize is the number of rows that match, so 0 means that no processing time is missing.
  return (await device.technician.get(`/services/data/v60.0/query?q=${query}`)).body["totalSize"];
}

it("answers office modules, which give callbacks, with false where there is nothing", async () => {
  await open();
  const { synchronizer } = device;
  const office = { heard: [] as unknown[] };
  // A normal function rather than an arrow, because the office object must arrive as "this". It
  // collects all arguments, so three calls leave four entries: the last one passes both the user
  // and true.
  function hear(this: typeof office, ...answer: unknown[]) {
    this.heard.push(...answer);
  }
  await synchronizer.getCacheValue("NO_SUCH_KEY", false, office, hear);
  await synchronizer.getCacheValue(["LAST_SYNC_TIME", "NO_SUCH_KEY"], true, office, hear);
  await synchronizer.getInitialUserInfoFromServer(office, hear);
  const user = expect.objectContaining({ UserLogin: USERNAME });
  expect(office.heard).toEqual([false, { LAST_SYNC_TIME: expect.any(String) }, user, true]);
});

describe("an application that starts", () => {
  it("fills an empty device, and needs no connection from then on", async () => {
    // Attachments have an event of their own, which is listened for before the start so that it
    // isn't missed.
    const files = device.hears("SYNC_ATTACHMENTS_COMPLETED_IMPL");
    expect((await open()).lastSync.user?.UserLogin).toBe(USERNAME);
    await files;
    // Polled, because opening the console doesn't wait for these reports.
    await expect.poll(answersWithoutTimes).toBe(0);
    device.restart();
    // The second start can use only what the first has stored.
    device.isConnected = false;
    expect((await open()).lastSync).toMatchObject({ time: expect.any(String), user: { UserLogin: USERNAME } });
  });

  it("asks for a connection when there is nothing to work with", async () => {
    device.isConnected = false;
    const opened = open();
    const dialog = await device.hears<Dialog>("SYNC_CONNECTION_ERROR_DIALOG");
    expect(dialog).toMatchObject({ syncType: "INITIAL", initialConn: true });
    device.isConnected = true;
    // The promise from the first attempt is still pending. It has to resolve now, without another
    // call of run().
    void device.synchronizer.performPreInitialSync();
    expect((await opened).lastSync.user).toBeTruthy();
  });

  it("tries again what the server has refused", async () => {
    // With a count the refusal wears off by itself, so the retry below succeeds although the list
    // of mishaps isn't emptied.
    org.switches.mishaps = [{ kind: "forbidden", on: "DPX_METADATA", times: 3 }];
    const opened = open();
    const dialog = await device.hears<Dialog>("SYNC_FAILED_DIALOG");
    expect(dialog).toMatchObject({ syncType: "INITIAL", allowRetry: true });
    expect(dialog.errorMessages).toEqual(["You may not see this"]);
    expect(dialog.errorDetails?.join()).toContain("INSUFFICIENT_ACCESS");
    device.synchronizer.failedErrorRetry();
    expect((await opened).lastSync.user).toBeTruthy();
  });

  it("says so when the sync service cannot be reached", async () => {
    // Without a count the mishap lasts until the list is emptied, which therefore has to happen
    // before the retry.
    org.switches.mishaps = [{ kind: "cut", on: "MobServiceIntf" }];
    const opened = open();
    expect(await device.hears<Dialog>("SYNC_CONNECTION_WARNING_DIALOG")).toMatchObject({ runningInitial: true });
    org.switches.mishaps = [];
    device.synchronizer.connectionErrorRetry();
    expect((await opened).lastSync.user).toBeTruthy();
  });

  it("needs no farewell from the server once it has everything", async () => {
    // The inner quotation marks belong to the text that is looked for in a request. The second
    // start must find the time of the last sync although this request never got through.
    org.switches.mishaps = [{ kind: "cut", on: '"CLEAN_UP"' }];
    const warned = vi.fn();
    device.application.bind("SYNC_CONNECTION_WARNING_DIALOG", warned);
    await open();
    device.restart();
    expect((await open()).lastSync.time).toBeTruthy();
    expect(warned).not.toHaveBeenCalled();
  });

  it("goes on after a gap in the connection", async () => {
    // Only intervals are faked. Requests and timeouts run in real time, while the wait for the
    // next look at the connection can be skipped.
    vi.useFakeTimers({ toFake: ["setInterval", "clearInterval"] });
    const opened = open();
    await device.hears("SYNC_GROUP_COMPLETED_IMPL"); // of the run that the technician sees
    device.isConnected = false;
    await device.hears("SYNC_PAUSED");
    device.isConnected = true;
    // Five seconds pass at once, so the paused run notices that the connection is back.
    vi.advanceTimersByTime(5000);
    expect((await opened).lastSync.user).toBeTruthy();
  });

  it("never takes a device that cannot be read for an empty one", async () => {
    await fill();
    device.run("INSERT INTO ClientSyncLog (Id, operation) VALUES ('a0W1', 'update')");
    // Each round makes a different read of the start fail. The answer must be a dialog that allows
    // another try, and after the reload the start must succeed.
    for (const refused of ["LAST_SYNC_TIME", "LOGININFO", "ClientWriteIntent"]) {
      device.restart();
      device.refused = refused;
      device.synchronizer.run();
      expect(await device.hears<Dialog>("SYNC_FAILED_DIALOG")).toMatchObject({ allowRetry: true });
      device.refused = undefined;
      expect((await reopen()).lastSync).toMatchObject({ time: expect.any(String), user: { UserLogin: USERNAME } });
    }
  });

  it("lets nobody wait for ever when it cannot read who has just been served", async () => {
    // The closing bracket matters: a query that asks for further keys along with USER_INFO doesn't
    // contain this text.
    device.refused = "IN ('USER_INFO')";
    device.synchronizer.run();
    expect(await device.hears<Dialog>("SYNC_FAILED_DIALOG")).toMatchObject({ allowRetry: true });
    device.refused = undefined;
    expect((await reopen()).lastSync.user?.UserLogin).toBe(USERNAME);
  });

  it("syncs as often as the office wants it, also when it cannot read the settings at once", async () => {
    await fill();
    device.refused = "Frequency of Master Data";
    await open();
    device.refused = undefined;
    // SyncSchedule treats an interval that isn't a positive number as "never due". A value above 0
    // therefore shows that the settings were read again after the failure.
    await expect.poll(() => device.synchronizer.getSyncSettingValue("SCHEDULE_ONECALLSYNC")).toBeGreaterThan(0);
  });

  it("fetches what is missing around work that was never sent", async () => {
    await fill();
    device.run("INSERT INTO ClientSyncLog (Id, operation) VALUES ('a0W1', 'update')");
    // Without these two keys the device looks as if it had never finished a sync, yet the row in
    // ClientSyncLog still waits to be sent. The start has to fetch what is missing and leave that
    // row alone.
    device.run("DELETE FROM ClientCache WHERE key IN ('USER_INFO', 'LAST_SYNC_TIME')");
    expect((await open()).lastSync.user?.UserLogin).toBe(USERNAME);
    expect(device.read("SELECT Id FROM ClientSyncLog")).toEqual([{ Id: "a0W1" }]);
  });

  it("opens without a connection also after an update that has brought a table for the configuration", async () => {
    await fill();
    // The dropped table puts the device in the state after an update that expects a table which
    // isn't there yet.
    device.run("DROP TABLE SFWizard");
    device.isConnected = false;
    expect((await open()).lastSync.user?.UserLogin).toBe(USERNAME);
    // Without a connection the table cannot be filled, so the start only notes that a
    // configuration sync is due. Cached values are strings, hence "true" in quotation marks.
    expect(await device.synchronizer.getCacheValue("IS_CONFIG_SYNC_DUE")).toBe("true");
  });

  it("lets a technician in again who has got a profile", async () => {
    org.switches.noProfile = true;
    await open();
    device.restart();
    const refused = device.hears("SYNC_PROFILE_ERROR_DIALOG");
    // Not awaited, because this start ends in the dialog and is given up by the restart below.
    void open();
    await refused;
    org.switches.noProfile = false;
    device.restart();
    expect((await open()).lastSync.user?.UserLogin).toBe(USERNAME);
  });

  it("knows the technician again whom the office has given another user name", async () => {
    await open();
    const { OrgId, UserId } = device.application.getUserInfo();
    // The identity URL carries the same org and user ids as before, while UserName differs. As the
    // device is offline, it cannot be filled again, so the start succeeds only if the ids are what
    // counts.
    const IdentityURL = `https://login.example/id/${OrgId}/${UserId}`;
    Object.assign(device.answers["LOGININFO"]!, { UserName: "erik@demo.example", IdentityURL });
    device.restart();
    device.isConnected = false;
    expect((await open()).lastSync).toMatchObject({ time: expect.any(String), user: { UserId } });
  });

  it("fills the device anew for another technician", async () => {
    await fill();
    // Changing the stored name makes the data on the device look like that of somebody else.
    device.run(
      `UPDATE ClientCache SET value = replace(value, '${USERNAME}', 'bob@demo.example') WHERE key = 'USER_INFO'`,
    );
    const opened = open();
    // PREINITIAL as the first run shows that the device begins from nothing instead of syncing on
    // top of the other technician's data.
    expect((await device.hears<{ getSyncType(): string }>("SYNC_STARTED")).getSyncType()).toBe("PREINITIAL");
    expect((await opened).lastSync.user?.UserLogin).toBe(USERNAME);
  });

  it("takes nobody for the technician before them when the device does not answer during their first sync", async () => {
    await fill();
    device.run(`UPDATE ClientCache SET value = replace(value, '${USERNAME}', 'bob') WHERE key = 'USER_INFO'`);
    const opened = open();
    await device.hears("SYNC_STARTED");
    device.refused = "LOGININFO";
    // Whether the refused read comes before the start is over isn't fixed, so either outcome is
    // accepted here. What counts is that the right user is there in the end.
    await Promise.race([opened, device.hears("SYNC_FAILED_DIALOG")]);
    device.refused = undefined;
    device.synchronizer.failedErrorRetry();
    expect((await opened).lastSync.user?.UserLogin).toBe(USERNAME);
  });
});

describe("a changed order", () => {
  const Id = "a0W000000000004EAA";

  async function moveTo(city: string): Promise<void> {
    // getRecord below is given an Id and no table, so the map from Id prefixes to tables has to be
    // set up first.
    await new SetupTableIdPrefixExtension().perform();
    const record = await Data.getRecord({ Id });
    record.setValue("City", city);
    const { change } = await record.writeRecord();
    // writeRecord only returns the change. Passing it on here puts it among the changes that wait
    // to be sent.
    await SyncData.writeSyncRecords({ updateRecords: [change!] });
  }

  async function cityAtOrg(): Promise<unknown> {
    // Asks the org directly, so the answer shows what has arrived there and not what the device
    // believes.
    const { body } = await device.technician.get(`/services/data/v60.0/sobjects/ZAVAZ__Service_Order__c/${Id}`);
    return body["ZAVAZ__City__c"];
  }

  it("goes up with a sync, which brings what others have changed", async () => {
    await open();
    await moveTo("Rome");
    org.happen("a customer gets a new name");
    const stopped = device.hears("SYNC_STOPPED");
    void device.synchronizer.performSync("ONECALLSYNC");
    await stopped;
    // An empty log means that the change was sent and is no longer waiting.
    expect(device.read("SELECT Id FROM ClientSyncLog")).toEqual([]);
    expect(device.read("SELECT Name FROM Account WHERE Name LIKE '%North'")).toHaveLength(1);
    expect(await cityAtOrg()).toBe("Rome");
  });

  it.each([
    ["has come to its end", "PURGE"],
    ["has failed", "ONECALLSYNC"],
  ] as const)(
    "goes up by itself where the office wants that after each save, once a run beside it %s",
    async (_, type) => {
      await open();
      // Written straight into the table, so the synchronizer must read its settings again before
      // the value counts.
      device.run(insertInto("MobileDeviceSettings", { setting_id: "IPAD018_SET019", value: "true" }));
      await device.synchronizer.refreshSyncSettingValues();
      org.switches.mishaps = [{ kind: "broken", on: '"ONE_CALL_SYNC"' }]; // a purge sends no such request
      const started = device.hears("SYNC_STARTED");
      const ended = device.hears("SYNC_STOPPED");
      void device.synchronizer.performSync(type);
      await started;
      // The order changes only after the run has begun. The type doubles as the city, so each row
      // of the table waits for a value of its own and cannot be satisfied by what the other has
      // left at the org.
      await moveTo(type);
      // The save is reported while another run is busy, so its sync has to be remembered until
      // that run is over.
      device.synchronizer.onSaveCompleted();
      await ended;
      org.switches.mishaps = [];
      // A failed data sync waits for the technician's answer before anything else can begin. The
      // purge ends without a question.
      if (type === "ONECALLSYNC") device.synchronizer.failedErrorContinue();
      await expect.poll(cityAtOrg, { timeout: 5000 }).toBe(type);
    },
  );
});

it.each<Mishap["kind"] | "out of reach">(["busy", "cut", "out of reach"])(
  "swallows nothing that is typed when the server is %s",
  async (kind) => {
    await open();
    const [toast, alert, asked] = [vi.fn(), vi.fn(), vi.fn()];
    Object.assign(KLOR, { Msg: { toast, alert } });
    for (const dialog of ["FAILED", "CONNECTION_WARNING", "CONNECTION_ERROR"]) {
      device.application.bind(`SYNC_${dialog}_DIALOG`, asked);
    }
    vi.spyOn(SyncSchedule.prototype, "isDue").mockReturnValueOnce(true);
    void device.synchronizer.triggerScheduledBackgroundSync("PURGE"); // it asks the server before the technician
    // The focused element matches whatever selector is asked for, so the technician counts as
    // typing. No window is found open.
    vi.stubGlobal("document", { activeElement: { matches: () => true }, querySelector: () => null });
    // The purge must put off its question and only note that it is due.
    await expect.poll(() => device.synchronizer.getCacheValue("IS_DATA_PURGE_DUE")).toBe("true");
    // A lost connection is a state of the device and not a mishap at the org, so it is brought
    // about differently.
    if (kind === "out of reach") device.isConnected = false;
    else org.switches.mishaps = [{ kind, on: "MobServiceIntf" }];
    void device.synchronizer.performSync("ONECALLSYNC");
    // Exactly one toast may appear. Alerts and dialogs would take the keyboard away from the
    // field, so neither may be called.
    await expect.poll(() => toast.mock.calls).toEqual([[{ text: "Synchronization failed" }]]);
    expect([...alert.mock.calls, ...asked.mock.calls]).toEqual([]);
  },
);

// The second column completes the name of the dialog that must stay away: ERROR when the device is
// offline, WARNING when requests fail although it is connected.
it.each([
  ["the connection goes", "ERROR", () => void Object.assign(device, { isConnected: false })],
  ["requests get lost", "WARNING", () => void org.switches.mishaps.push({ kind: "cut" })],
])("asks nothing when %s during a sync that a save has begun", async (_, problem, begin) => {
  await open();
  const asked = vi.fn();
  device.application.bind(`SYNC_CONNECTION_${problem}_DIALOG`, asked);
  vi.useFakeTimers({ toFake: ["setInterval", "clearInterval"] });
  const started = device.hears("SYNC_STARTED");
  void device.synchronizer.performSync("AGGRESSIVE");
  await started;
  begin();
  // Each poll fires the next interval, so the repeated attempts go by without real waiting. It
  // also stops as soon as a dialog is asked for, and the expectation after it then fails at once.
  const isOver = () => {
    vi.advanceTimersToNextTimer();
    return asked.mock.calls.length > 0 || !device.synchronizer.isSyncRunning();
  };
  await expect.poll(isOver, { interval: 1 }).toBe(true);
  expect(asked).not.toHaveBeenCalled();
  // Nobody is asked, but the reason is still recorded as the status of the data sync.
  expect(await device.synchronizer.getCacheValue("SYNC_STATUS.DATA")).toBe("No Connectivity");
});

it("goes on with a run of another module once the server can be heard again", async () => {
  await open();
  vi.useFakeTimers({ toFake: ["setInterval", "clearInterval"] });
  org.switches.mishaps = [{ kind: "cut", on: "ONE_CALL_SYNC", times: 3 }];
  // Started at the manager, past performSync, as another module would do it. Three requests are
  // lost before one gets through.
  device.synchronizer.getSyncManager().startSync({ type: "ONECALLSYNC" });
  const isOver = () => {
    vi.advanceTimersToNextTimer();
    return !device.synchronizer.isSyncRunning();
  };
  await expect.poll(isOver, { interval: 1 }).toBe(true);
  expect(await device.synchronizer.getCacheValue("SYNC_STATUS.DATA")).toBe("Success");
});

it.each([
  ["the technician has decided about conflicts", { override_flag: "CLIENT_OVERRIDE" }], // a scheduled sync carries that out
  ["only a value is missing, which may take days", { error_message: INCOMPLETE }],
] as const)("keeps to its schedule after the device's clock was a year ahead, once %s", async (_, isNow) => {
  // Stored times then lie 365 days plus one interval ahead of the real clock. For isDue such a
  // wait is longer than the interval, so the sync counts as due once the clock is right again.
  vi.useFakeTimers({ toFake: ["Date"], now: Date.now() + 365 * 24 * 3600 * 1000 });
  await open();
  await expect.poll(() => device.synchronizer.getScheduledSyncTime("ONECALLSYNC")).toBeTruthy();
  vi.useRealTimers();
  device.run(
    insertInto("ClientSyncConflict", { Id: "a0W000000000001EAA", operation: "update", error_type: "conflict" }),
  );
  const started = device.hears("SYNC_STARTED");
  device.synchronizer.scheduleBackgroundSync();
  await new Promise((resolve) => device.manager.getConflicts(resolve));
  // 86,400,000 ms are one day. The time from the wrong clock is still in place, so the open
  // conflict has held the sync back.
  expect(device.synchronizer.getScheduledSyncTime("ONECALLSYNC")!.getTime()).toBeGreaterThan(Date.now() + 86_400_000);
  // The conflict stays but is now of a kind that no longer blocks, and the same call has to start
  // a sync.
  device.run(update("ClientSyncConflict", isNow, { operation: "update" }));
  // The notice must be recognised even while texts are translated into another language.
  const otherLanguage = speakAnotherLanguage();
  device.synchronizer.scheduleBackgroundSync();
  await started;
  otherLanguage.mockRestore();
});

it("knows notices again that an earlier version has stored in the technician's language", async () => {
  await fill();
  device.run(
    insertInto("MobileDeviceTags", {
      module_id: "IPAD",
      tag_id:
        "A value is missing here that the office asks for. Until it is filled in, whatever names this waits, too, such as its work order.",
      value: "Hier fehlt ein Wert.",
    }),
  );
  // Only the second part is a translated notice. "Locked; " comes from elsewhere and must survive
  // unchanged when the start turns the notice back into its stored form.
  const error_message = "Locked; Hier fehlt ein Wert.";
  device.run(insertInto("ClientSyncConflict", { Id: "a0I_local_1", operation: "insert", error_message }));
  await open();
  expect(device.read("SELECT error_message AS text FROM ClientSyncConflict")).toEqual([
    { text: `Locked; ${INCOMPLETE}` },
  ]);
});

it("leads the technician to what they have to decide after each sync, but only once to a value that is missing", async () => {
  await open();
  const showErrorUI = vi.fn();
  // Registered under a name, because the definition below refers to its class only by the string
  // "testing.ErrorManager".
  KLOR.Package("testing").Class(
    "ErrorManager",
    class {
      showErrorUI = showErrorUI;
    },
  );
  const definition = { config: { impl: { "class-name": "testing.ErrorManager" } } };
  const defining = vi.spyOn(KLOR.getClient(), "getDefinitionsFor").mockReturnValue([definition] as never);
  const countOf = async (error_message: string) => {
    device.run("DELETE FROM ClientSyncConflict");
    device.run(insertInto("ClientSyncConflict", { Id: "a0I_local_1", operation: "insert", error_message }));
    for (let sync = 0; sync < 2; sync++) await showRecordErrors(device.manager, "ONECALLSYNC");
    // splice(0) returns the calls and empties the list in one go, so each count begins at zero.
    return showErrorUI.mock.calls.splice(0).length;
  };
  // Two syncs each: a refusal is shown after both, a missing value only after the first.
  expect([await countOf("Refused"), await countOf(INCOMPLETE)]).toEqual([2, 1]);
  // syncs that follow a save lead the technician to a refusal only once, even if they have saved the record again during one
  device.run(update("ClientSyncConflict", { error_message: "Locked" }, { operation: "insert" }));
  // The list of calls is empty again at this point, so the single call expected below covers all
  // three rounds. The override flag set in the second round and taken back in the third must not
  // count as a new refusal.
  for (const override_flag of ["", "CLIENT_OVERRIDE", ""] as const) {
    device.run(update("ClientSyncConflict", { override_flag }, { operation: "insert" }));
    await showRecordErrors(device.manager, "AGGRESSIVE");
  }
  expect(showErrorUI).toHaveBeenCalledTimes(1);
  defining.mockRestore();
});

it("offers no clean-up beside a sync that is due at the same time", async () => {
  await fill();
  const due = "2026-01-01T08:00:00.000Z";
  device.run(`INSERT OR REPLACE INTO ClientCache (key, value)
    VALUES ('SCHEDULED_SYNC_TIME.ONECALLSYNC', '${due}'), ('SCHEDULED_SYNC_TIME.PURGE', '${due}')`);
  // The sync begins during the start, so listening has to come before open().
  const started = device.hears("SYNC_STARTED");
  await open();
  await started;
  // The time is unchanged, so the purge was neither carried out nor moved; it stays due for a
  // later occasion.
  expect(device.synchronizer.getScheduledSyncTime("PURGE")).toEqual(new Date(due));
});

it("leaves what is due to an office that has its own way for that", async () => {
  await fill();
  device.run("UPDATE ClientCache SET value = '2026-01-01T08:00:00.000Z' WHERE key = 'SCHEDULED_SYNC_TIME.ONECALLSYNC'");
  // With the method replaced, nothing really starts. The calls show that each scheduled type goes
  // through it, in the order of SCHEDULED, so an override sees all of them.
  const asked = vi.spyOn(SyncImpl.prototype, "triggerScheduledBackgroundSync").mockResolvedValue();
  await open();
  await expect
    .poll(() => asked.mock.calls)
    .toEqual([["ONECALLSYNC"], ["CONFIG_SYNC_REMINDER"], ["PURGE"], ["LOCATION"]]);
  asked.mockRestore();
  // SyncSchedule also resets times through the synchronizer, so a replaced resetScheduledSyncTime
  // must be called when the sync begins.
  const put = vi.spyOn(device.synchronizer, "resetScheduledSyncTime");
  const started = device.hears("SYNC_STARTED");
  device.synchronizer.scheduleBackgroundSync();
  await started;
  expect(put).toHaveBeenCalledWith({ syncType: "ONECALLSYNC" });
});

it("syncs when it is due where the office writes nines for a reminder that it doesn't want", async () => {
  await fill();
  device.run(
    update("MobileDeviceSettings", { value: "9".repeat(12) }, { setting_id: "Frequency of Application Changes" }),
  );
  // Without a stored time, load() asks for a new one made from the interval. For a moment beyond
  // the range of dates toISOString would throw, which is why SyncSchedule counts such an interval
  // as 0. The data sync below must not suffer from the reminder's value.
  device.run("DELETE FROM ClientCache WHERE key = 'SCHEDULED_SYNC_TIME.CONFIG_SYNC_REMINDER'");
  device.run("UPDATE ClientCache SET value = '2026-01-01T08:00:00.000Z' WHERE key = 'SCHEDULED_SYNC_TIME.ONECALLSYNC'");
  const started = device.hears("SYNC_STARTED");
  await open();
  await started;
});

it("tells an old configuration from the office's last one, whatever the device's clock says", async () => {
  const inHours = (hours: number) => momentAt(Date.now() + hours * 3600 * 1000);
  await open();
  for (const type of ["CONFIG", "INITIAL"] as const) {
    // The configuration is dated three hours back for CONFIG and three hours ahead for INITIAL.
    // After the sync the same moment counts as current, and one an hour later, -2 or 4, as old. As
    // this holds on both sides of the present, the device's clock cannot be what decides.
    org.switches.newerConfiguration = inHours(type === "CONFIG" ? -3 : 3);
    void device.synchronizer.performSync(type);
    await device.hears("SYNC_STOPPED");
    expect(await isConfigurationOld(device.manager)).toBe(false);
    org.switches.newerConfiguration = inHours(type === "CONFIG" ? -2 : 4);
    expect(await isConfigurationOld(device.manager)).toBe(true);
  }
  org.switches.newerConfiguration = undefined;
});

it("begins nothing beside a purge that waits for the connection, and lets it be cancelled", async () => {
  await open();
  const started = device.hears("SYNC_STARTED");
  void device.synchronizer.performSync("PURGE");
  await started;
  // Puts the purge into the state in which it waits for an answer about the connection.
  device.synchronizer.onConnectionLost(false);
  vi.spyOn(SyncSchedule.prototype, "isDue").mockReturnValueOnce(true);
  void device.synchronizer.triggerScheduledBackgroundSync("ONECALLSYNC");
  // Leaves a moment in which a second run would begin if nothing held it back.
  await new Promise((pass) => setTimeout(pass, 20));
  expect(device.synchronizer.isDataPurgeRunning()).toBe(true);
  device.synchronizer.connectionErrorCancel();
  expect(device.synchronizer.isSyncRunning()).toBe(false);
  // Cancelling ends the waiting purge and records the lost connection as its outcome.
  expect(await device.synchronizer.getCacheValue("SYNC_STATUS.PURGE")).toBe("No Connectivity");
});

it.each(["connectionErrorRetry", "connectionErrorCancel"] as const)(
  "goes on with a run after a question about another one (%s), and lets the next be cancelled",
  async (answer) => {
    // Used twice, because the second loss shows whether the answer to the first question has left
    // anything behind.
    const loseConnection = async () => {
      const started = device.hears("SYNC_STARTED");
      void device.synchronizer.performSync("PURGE");
      await started;
      device.synchronizer.onConnectionLost(false);
    };
    await open();
    await loseConnection();
    device.isConnected = false;
    // While the purge waits, this raises a question about a different run. Whichever way it is
    // answered below, the purge must still reach its end.
    await device.synchronizer.performSync("CONFIG");
    device.isConnected = true;
    const stopped = device.hears("SYNC_STOPPED");
    device.synchronizer[answer]();
    await stopped;
    await loseConnection();
    // This answer belongs to the new purge and has to end it at once.
    device.synchronizer.connectionErrorCancel();
    expect(device.synchronizer.isSyncRunning()).toBe(false);
  },
);

it("begins nothing that was cancelled right after another try", async () => {
  await open();
  device.isConnected = false;
  await device.synchronizer.performSync("CONFIG");
  // Faked timeouts don't fire by themselves, so a retry that is still planned would show up in the
  // count below.
  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout"] });
  device.synchronizer.connectionErrorRetry("CONFIG");
  device.synchronizer.onCancel();
  expect(vi.getTimerCount()).toBe(0);
});

it("keeps all indexes when the power goes as soon as the new tables are in place", async () => {
  const indexes = () => device.read("SELECT name FROM sqlite_master WHERE type = 'index' ORDER BY name");
  await open();
  const complete = indexes();
  const isDark = new Promise<void>((resolve) => {
    device.application.bind("SYNC_INFO", ({ data }) => {
      // The power goes in the handler itself, before later steps of the run. Resolving with the
      // promise of losePower makes isDark wait until that is done.
      if ((data as { message: string }).message.startsWith("All tables got Renamed")) resolve(device.losePower());
    });
  });
  void device.synchronizer.performSync("INITIAL");
  await isDark;
  device.restart();
  await open();
  // The second start has to create whatever indexes the interrupted run still owed.
  expect(indexes()).toEqual(complete);
});

it("goes by the new configuration, though the technician cancels when it has just taken its place", async () => {
  await open();
  // Kept to compare identity later: as long as the old configuration is held in memory, the same
  // object comes back.
  const fields = await FieldSet.getFieldSet("ZAVAZ__Service_Order__c");
  device.application.bind("SYNC_INFO", ({ data }) => {
    if ((data as { message: string }).message.startsWith("All tables got Renamed")) device.synchronizer.stopSync();
  });
  void device.synchronizer.performSync("CONFIG");
  await device.hears("SYNC_STOPPED");
  // Polled until another object is returned, which shows that the field set was read anew in spite
  // of the cancellation.
  await expect.poll(async () => (await FieldSet.getFieldSet("ZAVAZ__Service_Order__c")) === fields).toBe(false);
});

it("purges what the server no longer lists", async () => {
  await open();
  const orders = device.read("SELECT Id FROM ZAVAZ__Service_Order__c").length;
  // This order exists only on the device, so the purge must remove it. The count afterwards has to
  // equal the one taken before, which also shows that no other order was lost.
  device.run(
    "INSERT INTO ZAVAZ__Service_Order__c (Id, Name, LastModifiedDate) VALUES ('a0W000000000999AAA', 'Old', '2001-01-01')",
  );
  const completed = device.hears<{ syncType: string }>("SYNC_COMPLETED");
  void device.synchronizer.performSync("PURGE");
  expect((await completed).syncType).toBe("PURGE");
  expect(device.read("SELECT Id FROM ZAVAZ__Service_Order__c")).toHaveLength(orders);
});
