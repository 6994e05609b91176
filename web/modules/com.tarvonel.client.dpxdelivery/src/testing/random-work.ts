/*
 * Plays a technician's day on a simulated device by random steps and compares what the pages took
 * in with what the device stores. A seeded source of chance picks each step: a sync, a change by
 * the office, opening a page, or typing, saving and leaving on a page that is already open. Each
 * checked save reads the stored records before and after it, reports what was lost or changed
 * without being wanted, and enters the outcome in the shared day book. Running out of requests
 * stands for a power cut, after which a restart discards the open pages and the running sync.
 * Callers start a technician, repeat the steps, end the work and then send what is left.
 */
import { setTimeout as wait } from "node:timers/promises";
import { mayDelete } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/meta-data/rights";
import { isLocalId } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/sync-data/change";
import { currentIdOf } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/sync-data/open-records";
import { Chance } from "#modules/com.tarvonel.client.sync/src/testing/chance";
import type { DayBook } from "#modules/com.tarvonel.client.sync/src/testing/day-book";
import type { Office } from "#modules/com.tarvonel.client.sync/src/testing/office";
import type { Org } from "#org/org";
import type { PageSave } from "../commands/save-target-record.ts";
import { unsavedInputOf } from "../engine/unsaved-input.ts";
import { storedValue } from "../engine/values.ts";
import type { DPXPageAction } from "../engine.ts";
import { BookedDevice } from "./booked-device.ts";
import type { FieldEditor } from "./field-editor.ts";
import type { OpenPage } from "./open-page.ts";
import { change, type Form, PageInHand, SOMETHING, type Wanted } from "./page-in-hand.ts";
import { RandomDecisions } from "./random-decisions.ts";
import { isRequired, RandomInput } from "./random-input.ts";
import { RandomOfficeWork } from "./random-office-work.ts";
import { readProcesses, targetFor } from "./random-processes.ts";
import { lostOf, storedOf, surplusOf } from "./save-check.ts";
import { type StoredRecords, textOf } from "./stored-records.ts";
import { Technician } from "./technician.ts";

const LINE = "ZAVAZ__Service_Order_Line__c";

const CONFIRMED = { confirmed: true, fieldValidatioConfirmed: true };

/** Checklists are saved half finished, or submitted. */
const CHECKLIST_SAVES: PageSave["additionalInfo"][] = [
  { eventType: "checklist quick save", toModelOnly: true },
  { eventType: "saveNoValidation", toModelOnly: true },
  { eventType: "submit" },
];

/** Statements that a busy device may refuse, some of them for all records, others only for lines. */
const REFUSED = ["INSERT INTO", `INSERT INTO \`${LINE}`, "UPDATE OR REPLACE", "DELETE FROM", "ClientSyncLog", "SELECT"];

/** What all technicians of a simulated day share. */
export interface Surroundings {
  org: Org;
  office: Office;
  /**
   * Saves by technicians and changes by the office both write here: what was typed last, and which
   * records were made, removed or deleted.
   */
  book: DayBook;
}

export interface Person {
  seed: number;
  username?: string;
  device?: string;
}

/** A technician who edits everything that can be edited, while syncs run, others change records, and the power fails. */
export class RandomWork extends BookedDevice {
  readonly #input: RandomInput;
  readonly #decisions: RandomDecisions;
  readonly #office: RandomOfficeWork;
  /**
   * Holds at most three pages, each of them shown and editable when it was taken in hand. A
   * restart empties the list.
   */
  #pages: PageInHand[] = [];
  /**
   * Numbers the titles, so that two pages of the same process can be told apart in the notes.
   */
  #opened = 0;
  /** The process that was opened last. */
  #last?: string;
  /**
   * Set while a background sync runs. It also serves as an identity: a sync that is no longer
   * stored here has been overtaken by a restart, and its result is ignored.
   */
  #sync?: Promise<unknown>;
  /** Other work that the technician does from time to time. */
  besides?: () => Promise<unknown>;

  private constructor(
    private readonly around: Surroundings,
    technician: Technician,
    private readonly chance: Chance,
  ) {
    // Uses the parameter, since `this` doesn't exist before `super`. Several processes may share
    // an object, so the set drops duplicates. Lines and checklists are added because no process
    // has to name them.
    const objects = readProcesses(technician.device).map(({ object }) => object);
    super(around.book, technician, [...new Set([...objects, LINE, "ZAVAZ__Checklist__c"])]);
    this.#input = new RandomInput(chance);
    this.#decisions = new RandomDecisions(this, around.book, chance);
    this.#office = new RandomOfficeWork(around, this, this.#input, chance);
  }

  static async start(around: Surroundings, { seed, username, device }: Person): Promise<RandomWork> {
    const work = new RandomWork(around, await Technician.start(around.org, username, device), new Chance(seed));
    if (work.chance.happens(0.5)) await work.#sendAtOnce();
    return work;
  }

  get answers(): Record<string, unknown> {
    return this.technician.device.answers;
  }

  stop(): Promise<void> {
    return this.technician.stop();
  }

  /** Does one random thing, which may only fail if the power goes. */
  async step(): Promise<void> {
    const { device } = this.technician;
    if (device.requestsLeft <= 0) return this.#restart();
    // About one step in a hundred limits the requests to between 0 and 199, so the power goes
    // during this step or a later one. A draw of 0.5 leaves 100 requests.
    if (this.chance.happens(0.01)) device.requestsLeft = Math.floor(this.chance.next() * 200);
    // Gives a running sync up to 20 ms to get ahead, so that the next piece of work meets it at
    // varying points.
    if (this.#sync && this.chance.happens(0.3)) await wait(this.chance.next() * 20);
    let isDone = false;
    const work = this.#work()
      .catch((error) => {
        // An error counts only while the device has power. Without power, failing is expected, and
        // the next step restarts the device.
        if (device.requestsLeft > 0) throw error;
      })
      .finally(() => {
        isDone = true;
      });
    // Work that was cut off may never settle, so awaiting it alone could hang for good. `isDone`
    // ends the other side of the race once the work has settled, even if it failed.
    await Promise.race([work, this.#wentDark(() => isDone)]);
    if (device.requestsLeft <= 0) return;
    // until the next sync, the technician may add records to something that was given up
    this.#decisions.forgetGivenUp();
  }

  /** Resolves a few seconds after the power has gone, since work that was waiting for the org at that moment never ends. */
  async #wentDark(isOver: () => boolean): Promise<void> {
    // Counts seconds without power in a row, up to ten. If requests are allowed again in the
    // meantime, the count goes back to 0, so work that goes on after a restart isn't abandoned.
    for (let seconds = 0; seconds < 10 && !isOver(); await wait(1000)) {
      seconds = this.technician.device.requestsLeft > 0 ? 0 : seconds + 1;
    }
  }

  async #work(): Promise<void> {
    if (this.besides && this.chance.happens(0.1)) return void (await this.besides());
    // One draw decides among all kinds of work, so each limit starts where the one before it ends,
    // and their order matters. A draw of 0.07 opens another page while one or two are open, but
    // with three open it falls through to filling in a header field. Without an open page,
    // everything from 0.05 upwards opens one.
    const choice = this.chance.next();
    if (choice < 0.02) return this.#beginSync();
    if (choice < 0.025) return this.#decisions.decide();
    if (choice < 0.05) return this.#office.work();
    if (this.#pages.length === 0 || (this.#pages.length < 3 && choice < 0.1)) return this.#open();
    const hand = this.chance.one(this.#pages);
    if (choice < 0.5) await this.#fillIn(hand.process, hand.header);
    else if (choice < 0.7) await this.#workOnLines(hand);
    else if (choice < 0.72) await this.#press(hand);
    else if (choice < 0.75) await this.#loseAndResume(hand);
    else if (choice < 0.9) await this.#save(hand);
    else await this.#leave(hand);
  }

  /** Closes everything that is open. */
  async endWork(): Promise<void> {
    // A limit that is still pending could cut off the closing, so the device restarts first. That
    // also empties the list of pages.
    if (this.technician.device.requestsLeft !== Number.POSITIVE_INFINITY) await this.#restart();
    // Takes the first page again and again instead of iterating, since leaving a page may put the
    // one beneath it in hand.
    while (this.#pages.length > 0) await this.#leave(this.#pages[0]!);
    await this.#sync;
  }

  /** Returns whether changes are still waiting to be sent. */
  async sendAll(): Promise<boolean> {
    this.#decisions.decide(true);
    if (!(await this.technician.sync())) this.report(["The last sync fails"]);
    await this.technician.device.comeToRest();
    this.noteWaiting();
    return this.isWaiting;
  }

  async #open(): Promise<void> {
    // the same process twice, as when a second customer calls while the first one's order is being entered
    const processes = readProcesses(this.technician.device);
    // Yields false or undefined if no page is open, if chance decides against it, or if the office
    // has removed that process. Any process is then chosen.
    const last = this.#pages.length > 0 && this.chance.happens(0.2) && processes.find(({ id }) => id === this.#last);
    const process = last || this.chance.one(processes);
    this.#last = process.id;
    const [recordId, details] = targetFor(process, this.technician.device, this.#input, this.chance);
    const title = `${process.id} ${++this.#opened}`;
    this.note([title, "opens", recordId, details && JSON.stringify(details)].join(" "));
    const page = await this.technician.open(process.id, recordId, details);
    // `splice` empties the list, so each message is noted once, under the page that caused it.
    this.note(...this.technician.messages.splice(0).map(({ text }) => `${title}: ${text}`));
    this.#takeInHand(page, title);
  }

  #takeInHand(page: OpenPage, title: string): void {
    // Other methods rely on this check: they use the page's meta data without testing for its
    // absence and expect that it can be edited.
    if (page.isShown && !page.engine.getPageMetaData()!.isDisplayOnly) this.#pages.push(new PageInHand(page, title));
    else page.close();
  }

  /** Opens a line's own page in place of this one. */
  async #goToLine({ page, process }: PageInHand): Promise<void> {
    const { details = {} } = page.engine.getTargetData()!.getData()!.getRawValues();
    // Pairs each line with each process linked to its grid: three lines and two linked processes
    // give six links. Grids without lines or links add nothing.
    const links = [...page.grids.values()].flatMap(({ section }) =>
      (section.getData().linkedProcesses ?? []).flatMap(({ processId }) =>
        (details[section.layoutId]?.lines ?? []).map(({ Id }) => ({ Id, processId })),
      ),
    );
    if (links.length === 0) return;
    const { Id, processId } = this.chance.one(links);
    const title = `${processId} ${++this.#opened}`;
    this.note(`${process}: goes on to ${title} ${Id}`);
    // The page object stays the same but shows the line from now on. Its old entry goes first, or
    // the same page would be in hand twice.
    this.#pages = this.#pages.filter((hand) => hand.page !== page);
    await page.goToLine(Id, processId);
    this.note(...this.technician.messages.splice(0).map(({ text }) => `${title}: ${text}`));
    this.#takeInHand(page, title);
  }

  async #fillIn(title: string, form: Form): Promise<void> {
    const editors = [...form.editors.values()].filter(({ compositionMetamodel: { readOnly } }) => !readOnly);
    if (editors.length > 0) await this.#putInto(this.chance.one(editors), title, form);
  }

  /** Returns whether all required fields are filled. Otherwise, screens don't save. */
  async #fillRequired(title: string, form: Form): Promise<boolean> {
    // A function, because it is asked twice: for the fields to fill, and again for those still
    // empty. A field can stay empty, for example when a lookup finds no record.
    const missing = () =>
      [...form.editors.values()].filter(({ compositionMetamodel: field, value }) => {
        return !field.readOnly && isRequired(field) && !textOf(storedValue(value));
      });
    for (const editor of missing()) await this.#putInto(editor, title, form);
    return missing().length === 0;
  }

  async #putInto(editor: FieldEditor, title: string, form: Form): Promise<void> {
    // The value is chosen first, including any lookup in the device's data. The function that
    // comes back does the actual change, so `change` can observe it by itself.
    const put = await this.#input.for(editor);
    this.note(`${title}: ${(await change(form, put, editor.compositionMetamodel)) || "nothing new"}`);
  }

  async #workOnLines(hand: PageInHand): Promise<void> {
    const grids = [...hand.page.grids.values()];
    if (grids.length === 0) return;
    const grid = this.chance.one(grids);
    const { title, allowNewLines, allowDeleteLines } = grid.section;
    // With four rows, a draw of 0.7 gives index 2. In an empty grid it is 0, which the checks
    // below keep from being used.
    const index = Math.floor(this.chance.next() * grid.rows.length);
    if (grid.rows.length > 0 && allowDeleteLines && this.chance.happens(0.2)) {
      const { Id } = grid.lines[index]!;
      if (Id && !(await mayDelete(Id))) return; // screens refuse it
      this.note(`${hand.process}: removes ${title} ${index} ${Id}`);
      return hand.removeLine(grid, index);
    }
    const isAdded = allowNewLines && this.chance.happens(0.4);
    if (!isAdded && grid.rows.length === 0) return;
    const line = isAdded ? await hand.addLine(grid) : index;
    if (isAdded) this.note(`${hand.process}: adds ${title} ${line} ${grid.lines[line]!.Id}`);
    grid.openLine(line);
    const place = `${hand.process} ${title} ${line}`;
    // Runs up to four times: a draw that gives 2.5 counts 2.5, 1.5, 0.5 and so fills three fields.
    // The line's form is fetched anew each time.
    for (let fields = this.chance.next() * 4; fields > 0; fields--) await this.#fillIn(place, hand.line(grid, line));
    await this.#fillRequired(place, hand.line(grid, line));
    grid.confirmLine();
  }

  async #press({ page, process, header }: PageInHand): Promise<void> {
    const buttons = page.engine.getPageMetaData()!.getHeaderMetaModel().getChildNode("actions") as DPXPageAction[];
    if (buttons.length === 0) return;
    const { title } = this.chance.one(buttons);
    this.note(`${process}: ${title}: ${await change(header, () => page.press(title))}`);
  }

  async #save(hand: PageInHand): Promise<void> {
    if (!(await this.#fillRequired(hand.process, hand.header))) return this.#leave(hand);
    // Read ahead of all attempts, so that a first try on a busy device and the second one are
    // judged together. Nothing may be left over from the first.
    const before = this.read();
    let latest: PageInHand | undefined = hand;
    if (this.chance.happens(0.05)) latest = await this.#saveOnBusyDevice(hand);
    else if (this.chance.happens(0.1)) this.technician.device.requestsLeft = Math.floor(this.chance.next() * 20);
    // Without a page for a second try there is nothing to compare. A page that was opened again
    // isn't the same hand, and since a sync may have run in between, surplus changes aren't held
    // against the save.
    if (latest) await this.#saveSince(before, latest, latest === hand);
  }

  /** `isAlone` is false if anything other than the save may have changed records since `before`. */
  async #saveSince(before: StoredRecords, hand: PageInHand, isAlone: boolean): Promise<void> {
    const { device } = this.technician;
    this.note(`${hand.process} saves with ${device.requestsLeft} requests left`);
    // Asked here and again after the save, since a sync may already be running or may begin
    // because of the save. Either could change records by itself.
    isAlone &&= !device.manager.getIsRunning();
    const taps = this.chance.happens(0.05) ? 2 : 1;
    const page = hand.page.engine.getPageMetaData()!;
    const hasSnippet = page.getHeaderMetaModel().getPageEventInfoFor("Before Save")?.callType === "JAVASCRIPT";
    const isChecklist = page.getProcessType() === "CHECKLIST";
    const additionalInfo = isChecklist ? this.chance.one(CHECKLIST_SAVES) : {};
    const save = () => hand.page.save({ ...CONFIRMED, additionalInfo });
    // Two taps start both saves without waiting in between. Only the first outcome is judged, but
    // the records must be right after both.
    const [outcome] = await Promise.all(Array.from({ length: taps }, save));
    isAlone &&= !device.manager.getIsRunning();
    const isSaved = !("stoppedBy" in outcome! || outcome!.error);
    // Kept for later, because the restart below comes before the last decision that depends on it.
    const isCut = device.requestsLeft <= 0;
    this.note(
      [`${hand.process}:`, isSaved ? "is saved" : "is not saved", isCut && "and the power goes", taps > 1 && "twice"]
        .filter((part) => part)
        .join(" "),
    );
    const wanted = hand.wanted(this.nameOf);
    if (isCut) await this.#restart();

    // After a power cut, this reads what the restarted application finds, so the check covers what
    // survived.
    const after = this.read();
    before.rename();
    const isLineOfRemoved = ([name, { parentId }]: [string, { parentId: string }]) =>
      parentId !== "" && isLocalId(name) && wanted.removed.includes(this.nameOf(parentId));
    // If the page removed a record and a new one that the org doesn't know waits with it as
    // parent, the new one is expected to be gone too.
    wanted.removed.push(...[...before.waiting].filter(isLineOfRemoved).map(([name]) => name));
    if (hasSnippet) {
      isAlone = false; // the snippet may change anything
      // a record that the org already has may only have left the device, for example an appointment far in the future
      const isRemoved = (name: string) =>
        isLocalId(currentIdOf(name)) || (isLocalId(name) && after.waiting.get(name)?.operation === "delete");
      wanted.removed.push(...after.since(before).gone.filter(isRemoved));
    }
    // a record that has been deleted since, perhaps in the tree, only comes back if something was typed
    const isNew = (name: string) => isLocalId(name) && !this.book.wasMade(name);
    // Computed in any case but reported only for a successful save. For a failed one, it tells
    // whether everything was stored nevertheless, as when the power goes just after storing.
    const lost = lostOf(wanted, after, isNew);
    const reason = "stoppedBy" in outcome! ? outcome.messages.join() : String(outcome!.error ?? "");
    if (reason) this.note(`  ${reason}`);
    const isPartly = reason.startsWith("Not everything could be saved.");
    const isStored = isSaved || lost.length === 0;
    // A save that failed outright must leave nothing behind, so its expected part is empty and
    // every change counts as surplus. After a partial save, only records whose fields are all held
    // are expected: if A is complete and B lacks a field, only A is kept.
    const stored = isStored || isPartly ? storedOf(wanted, after, isNew) : { kept: new Map(), removed: [] };
    this.report([...(isSaved ? lost : []), ...(isAlone ? surplusOf(stored, before, after) : [])]);
    for (const name of after.since(before).added.filter((each) => wanted.kept.has(each))) {
      this.book.make(name, after.waiting.get(name)?.operation === "insert"); // another page may have deleted it
    }
    // Names that weren't stored before the save are skipped, as nothing was removed from the
    // device for them.
    for (const { Id } of stored.removed.flatMap((name) => before.get(name) ?? [])) {
      if (isLocalId(Id)) this.#decisions.giveUpNew(Id, before);
      else this.book.remove(this.nameOf(Id));
    }
    this.#remember(stored.kept, before);
    // Comes after the check and the book entries, so that the next save from this page is judged
    // only by what is typed from here on.
    hand.forgetInput();
    // The restart has already emptied the list of pages, so there is nothing to leave.
    if (isCut) return;
    const isDone = additionalInfo.eventType === "submit";
    // Of the pages that are saved and not submitted, about 20 % go on to a line, 56 % (0.8 × 0.7)
    // are left and 24 % stay open to be changed and saved again.
    if (isSaved && !isDone && this.chance.happens(0.2)) await this.#goToLine(hand);
    else if (!isSaved || isDone || this.chance.happens(0.7)) await this.#leave(hand);
  }

  /**
   * Saves on a device that refuses a statement. The technician then tries again, perhaps after a power cut, and nothing may be
   * missing or duplicated. Returns the page for the second try.
   */
  async #saveOnBusyDevice(hand: PageInHand): Promise<PageInHand | undefined> {
    const { device } = this.technician;
    device.refused = this.chance.one(REFUSED);
    const outcome = await hand.page.save(CONFIRMED);
    const error = "error" in outcome && outcome.error;
    this.note(`${hand.process}: is saved without "${device.refused}": ${error}`);
    // The refusal applies to this one save. If it stayed, the second try and the reads for the
    // check could be refused as well.
    device.refused = undefined;
    const goesOff = error && device.requestsLeft > 0 && this.chance.happens(0.5);
    return goesOff ? this.#loseAndResume(hand) : hand;
  }

  #remember(kept: Wanted["kept"], before: StoredRecords): void {
    for (const [name, input] of kept) {
      for (const [field, value] of input) {
        // The field changed, but its new value isn't known. An older entry in the book would be
        // wrong now, so it is dropped.
        if (value === SOMETHING) {
          this.book.typed.forget(name, [field]);
          continue;
        }
        this.book.typed.replace(name, field, this.textOf(before.get(name)?.[field]), this.textOf(value));
        this.book.typed.note(name, field, this.textOf(value));
      }
    }
  }

  async #leave(hand: PageInHand): Promise<void> {
    this.note(`${hand.process}: is left`);
    this.#pages = this.#pages.filter((page) => page !== hand);
    await hand.page.leave();
    // A page that was reached from another one may return there instead of closing. It is then
    // taken in hand again under a new title.
    if (!hand.page.isClosed) this.#takeInHand(hand.page, `${hand.process} back`);
  }

  /** The power goes after typing has paused. When the page is opened again, it must have the same input. Returns that page. */
  async #loseAndResume(hand: PageInHand): Promise<PageInHand | undefined> {
    const { engine } = hand.page;
    const page = engine.getPageMetaData()!;
    const isDrafted = page.getProcessType() !== "CHECKLIST" && engine.getNavigationStack().length === 0;
    // Checklists, pages reached from another page and pages without input aren't tried here. The
    // caller goes on with the same page, and no power cut takes place.
    if (!isDrafted || hand.header.input.size === 0) return hand;
    // Noted before the restart, which discards the page.
    const [processId, recordId] = [engine.processId!, currentIdOf(engine.getSourceRecordId())];
    const { Id = "" } = engine.getTargetData()!.getData()!.getRawValues();
    const isStored = () => this.read().has(this.nameOf(Id));
    const wasStored = isStored();
    // The input has to be in the model before the draft is put together from the page's data.
    engine.saveToModel(false);
    engine.draft.writeAtOnce(unsavedInputOf(page));
    if (this.technician.device.requestsLeft <= 0) {
      await this.#restart(); // it had already gone, perhaps just after the draft was stored
      engine.draft.forget();
      return undefined;
    }
    this.note(`${hand.process}: the power goes`);
    await this.#restart();
    if (this.chance.happens(0.3)) this.note(`A sync ${(await this.technician.sync()) ? "is completed" : "fails"}`);
    if (wasStored && !isStored()) return undefined; // appointments far in the future leave the device
    // The id is looked up a second time, since the sync above may have replaced a local one.
    const again = await this.technician.open(processId, currentIdOf(recordId));
    again.engine.draft.forget(); // the next time the page is opened, it starts without this input
    this.note(...this.technician.messages.splice(0).map(({ text }) => `${hand.process}: ${text}`));
    if (!again.isShown || again.engine.getPageMetaData()!.isDisplayOnly) return void again.close();
    const lost = [...hand.header.input].flatMap(([field, typed]) => {
      const editor = again.editors.get(field);
      // Fields that are absent or read-only on the new page can't be compared, nor can changes
      // whose value isn't known. Others are compared as stored text: if "abc" was typed and the
      // field is empty, that is reported.
      if (!editor || editor.compositionMetamodel.readOnly || typed === SOMETHING) return [];
      const there = this.textOf(storedValue(editor.value));
      return there === this.textOf(typed) ? [] : `${hand.process} ${field}: "${typed}" was typed, "${there}" is back`;
    });
    this.report(lost);
    const resumed = hand.resumeOn(again);
    this.#pages.push(resumed);
    return resumed;
  }

  /** Makes the device send every save at once from here on. */
  async #sendAtOnce(): Promise<void> {
    const { device } = this.technician;
    device.run("UPDATE MobileDeviceSettings SET value = 'true' WHERE setting_id = 'IPAD018_SET019'");
    // The setting was written straight to the table, so the synchronizer has to read it again for
    // it to take effect.
    await device.synchronizer.refreshSyncSettingValues();
  }

  async #restart(): Promise<void> {
    this.note("The application opens anew");
    this.nameOf(""); // the page forgets what it has learnt
    await this.technician.restart();
    this.noteWaiting();
    // A sync from before the restart may still settle. Since it is no longer stored here, its
    // handler does nothing and can't clear a newer one.
    this.#sync = undefined;
    this.#pages = [];
  }

  /** Starts a sync in the background, in which many things may go wrong. */
  #beginSync(): void {
    if (this.#sync) return;
    const { switches } = this.around.org;
    // The org is shared, so this delay replaces the one for all technicians.
    switches.delay = this.chance.next() * 20;
    const kind = this.chance.one(["cut", "answer lost", "busy"] as const);
    const isHindered = this.chance.happens(0.3);
    // Ties the mishap to this device's requests, so that it doesn't hit another technician's sync.
    const own = `clientudid:${this.technician.device.name}`;
    const on = this.chance.happens(0.5) ? new RegExp(`PUT_.*${own}`) : own; // an upload, or whatever comes first
    if (isHindered) switches.mishaps.push({ kind, on, times: 1 });
    const type = this.chance.happens(0.5) ? this.chance.one(["CONFIG", "PURGE"] as const) : "ONECALLSYNC";
    this.note(`A sync begins: ${type}${isHindered ? `, ${kind}` : ""}`);
    const sync = this.technician.sync(type).then((isCompleted) => {
      // This callback can't run before the assignment below, as promise callbacks wait until the
      // current code has finished.
      if (this.#sync !== sync) return;
      this.note(`The sync ${isCompleted ? "is completed" : "fails"}`);
      this.noteWaiting();
      this.#sync = undefined;
    });
    this.#sync = sync;
  }
}
