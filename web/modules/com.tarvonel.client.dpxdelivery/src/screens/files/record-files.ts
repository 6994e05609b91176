/*
 * Keeps the file list of one screen in a `FileStore` and carries out what the technician does with
 * it. `open` binds the screen to download, change, sync and connection events, which either set a
 * status in the store or lead to `refresh`, where the lists are read again and matched with the
 * files on the device. Taps, sharing and deletion start from the files in that store. Much here
 * continues after an await, so results are checked against a newer refresh or a destroyed screen
 * before they reach the store.
 */
import { KLOR, withFallback } from "#lib/utils";
import { followConnection, type Listener, syncManager } from "#modules/com.tarvonel.client.dpxconsole/src/screens";
import { request } from "#modules/com.tarvonel.client.mvc/src/api";
import type { AttachmentEntry } from "#modules/com.tarvonel.client.offline.sal.model/src/dpxdeliveryoperations";
import { storedPart } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/data/writing/column-values";
import { explainNoRoom } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/files/no-room";
import {
  getNameField,
  getTableForId,
} from "#modules/com.tarvonel.client.offline.sal.model/src/utils/meta-data/object-maps";
import { mayDelete } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/meta-data/rights";
import { currentIdOf } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/sync-data/open-records";
import { translatePage, translatePageWords } from "#toolkit/core/texts";
import type { DeliveryEngineImpl } from "../../engine.ts";
import { type Attachment, findOnDevice } from "./attachment.ts";
import { isImageOrVideo } from "./file-names.ts";
import { askForRetry, confirmDeletion } from "./file-questions.ts";
import { FileStore } from "./file-store.ts";
import { openFile } from "./open-file.ts";

export interface AttachmentOptions {
  showImages?: boolean;
  /** Shows all other files, including the record's finished reports. */
  showDocuments?: boolean;
  /** Whether files can be added and deleted here. */
  allowAttachmentDelete?: boolean;
}

/**
 * What `explain` looks for in the reason of a failed request. A reason without `fileSizeExceeded`
 * is treated as a lack of room or a general failure.
 */
interface FileRefusal {
  fileSizeExceeded?: true;
  fileSizeLimitName?: string;
}

/** The screen that shows the files. */
export interface FilesScreen extends Listener {
  readonly deliveryEngine: DeliveryEngineImpl;
  /** The record whose files are shown. Missing while a record is being created. */
  readonly recordId: string | undefined;
}

/** A record's images, or its other files: downloads, opens, shares, adds and deletes them. */
export class RecordFiles {
  readonly store = FileStore.create({});
  /** A counter, so that only the latest refresh shows its results. */
  #refreshes = 0;

  constructor(
    private readonly screen: FilesScreen,
    readonly options: AttachmentOptions,
  ) {}

  /** Shows the files, and starts following their downloads and changes. */
  open(): Promise<void> {
    // These four statuses are the ones that `#download` branches on when a file is tapped. An
    // empty status means that a download may be started.
    this.#follow("ATTACHMENT_ON_DEMAND.STARTING", (id) => this.store.__showStatus(id, "waiting"));
    this.#follow("ATTACHMENT_ON_DEMAND.DOWNLOADING", (id) => this.store.__showStatus(id, "downloading"));
    this.#follow("ATTACHMENT_ON_DEMAND.ERROR", (id) => this.store.__showStatus(id, "error"));
    this.#follow("ATTACHMENT_ON_DEMAND.CANCELLED", (id) => this.store.__showStatus(id, ""));
    // Downloads of files that aren't in this list are ignored. For one that is, a full refresh is
    // needed, since its place on the device has to be looked up.
    this.#follow("ATTACHMENT_ON_DEMAND.FINISHED", (id) => this.store.__has(id) && void this.refresh());
    this.#follow("ATTACHMENTS_CHANGED", (recordId) => {
      // a sync may have given the record another id
      if (currentIdOf(recordId) === currentIdOf(this.screen.recordId)) void this.refresh();
    });
    this.screen.bind(syncManager(), "SYNC_ATTACHMENTS_COMPLETED", () => void this.refresh());
    // `#download` reads this flag to choose between starting a download and telling the technician
    // that there is no connection.
    followConnection(this.screen, (isConnected) => {
      this.store.isConnected = isConnected;
    });
    return this.refresh();
  }

  /**
   * The id passed to `hear` depends on the notification: for the on-demand downloads it is the id
   * of a file, for ATTACHMENTS_CHANGED that of the record.
   */
  #follow(name: string, hear: (recordId: string) => void): void {
    const notifications = KLOR.getClient().getServiceInstance("com.tarvonel.client.attachmentnotifications")!;
    this.screen.bind(notifications, name, ({ data }: { data?: { request: { recordId: string } } }) =>
      hear(data!.request.recordId),
    );
  }

  /** If the files can't be listed, those on screen stay as they are. */
  async refresh(): Promise<void> {
    // Takes a number before the first await. If a second refresh starts while the first is
    // waiting, the counter is 2 when the first one ends with its 1, so its results are dropped.
    const refresh = ++this.#refreshes;
    const { showImages, showDocuments } = this.options;
    // With only `showImages` set, "pump.jpg" passes and files that are neither image nor video are
    // left out. An option that is missing counts as false.
    const isWanted = ({ name }: AttachmentEntry) => (isImageOrVideo(name) ? showImages : showDocuments);
    // An empty list and undefined mean different things below: the empty list is a result and
    // shows no documents, undefined is a failed request.
    const [documents, files] = await Promise.all([
      showDocuments ? this.#ask("DPXDELIVERY.LIST_OUTPUTDOC_ATTACHMENTS") : [],
      this.#ask("DPXDELIVERY.LIST_ATTACHMENTS"),
    ]);
    // Read after the requests, so that a list that failed falls back to what is on screen now, not
    // to what was there when the refresh began.
    const shown = this.store.files;
    // Each half falls back by itself: if only the documents can't be listed, the old documents
    // stay beside the newly found files.
    const found = await Promise.all([
      documents ? findOnDevice(documents, true) : shown.filter(({ isDocument }) => isDocument),
      files ? findOnDevice(files.filter(isWanted), false) : shown.filter(({ isDocument }) => !isDocument),
    ]);
    if (refresh === this.#refreshes && !this.screen.isDestroyed) this.store.__showFiles(found.flat());
  }

  #ask(name: "DPXDELIVERY.LIST_ATTACHMENTS" | "DPXDELIVERY.LIST_OUTPUTDOC_ATTACHMENTS") {
    const { deliveryEngine, recordId } = this.screen;
    return withFallback(request(deliveryEngine, name, { recordId: recordId! }), () => undefined);
  }

  /** Selects the file while files are being selected. Otherwise opens it, or downloads it if it isn't on the device. */
  tap(file: Attachment): void {
    // While files are being selected, a tap must neither open nor download anything, so this case
    // comes first.
    if (this.store.__isChoosing) this.store.__choose(file);
    else if (file.isHere) void openFile(this.screen.deliveryEngine, file.file);
    else void this.#download(file);
  }

  async #download({ Id, status }: Attachment): Promise<void> {
    const manager = syncManager();
    if (!this.store.isConnected) {
      // Offline, a file that is waiting or has failed gives no message. Online, a tap on one that
      // is waiting or downloading does nothing, so no second download is requested.
      if (status === "" || status === "downloading") this.#tellThatOffline();
    } else if (status === "") {
      manager.downloadAttachmentOnDemand(Id);
    } else if (status === "error") {
      // Any answer but "retry" gives up the download: its error is cleared first, then the refresh
      // reads the list again.
      if ((await askForRetry()) === "retry") return manager.downloadAttachmentOnDemand(Id);
      manager.downloadAttachmentOnDemandClearError(Id);
      await this.refresh();
    }
  }

  #tellThatOffline(): void {
    const title = translatePage("TAG0057", "No connection");
    const text = translatePage("TAG0058", "No connection. Try again later.");
    this.screen.deliveryEngine.showMessage({ type: "WARN", title, text, buttons: ["OK"] });
  }

  /**
   * `share` and `delete` call this after awaiting, when the screen may already be gone.
   */
  letChoose(isChoosing: boolean): void {
    if (!this.screen.isDestroyed) this.store.__isChoosing = isChoosing;
  }

  async share(files: Attachment[]): Promise<void> {
    // a sync may have changed a file's id and location while its menu was open
    const ids = files.map(({ Id }) => currentIdOf(Id));
    // Both sides go through `currentIdOf`, so an old id still finds its file, and the path comes
    // from the store instead of the file passed in. Files without a path are dropped, because
    // `flatMap` removes the empty array.
    const paths = this.store.files.flatMap(({ Id, realPath }) => (ids.includes(currentIdOf(Id)) && realPath) || []);
    const { deliveryEngine } = this.screen;
    if (paths.length > 0) await request(deliveryEngine, "DPXDELIVERY.SHARE_ATTACHMENTS", { attachments: paths });
    this.letChoose(false);
  }

  async delete(files: Attachment[], isSelection = false): Promise<void> {
    const { deliveryEngine, recordId } = this.screen;
    // Asked before the confirmation. A single file that may not be deleted stops the whole
    // deletion, and the selection stays as it was.
    const rights = await Promise.all(files.map(({ Id }) => mayDelete(Id)));
    if (rights.includes(false)) {
      KLOR.Msg.toast({ text: translatePageWords("Only the office can delete this.") });
      return;
    }
    const nameField = getNameField(getTableForId(recordId) ?? "");
    const name = storedPart(deliveryEngine.getTargetData()?.getReferenceValueFromPath(nameField));
    // Any other answer leaves the files and the selection untouched.
    if ((await confirmDeletion(String(name ?? ""), isSelection)) !== "DELETE") return;
    const ask = { recordId: recordId!, data: files.map(({ Id, file }) => ({ Id, file })) };
    // A request that fails counts like one that answers false: both show the toast, and the
    // selection ends in either case.
    const isDone = await withFallback(request(deliveryEngine, "DPXDELIVERY.DELETE_ATTACHMENTS", ask), () => false);
    if (!isDone) KLOR.Msg.toast({ text: translatePageWords("The files could not be deleted.") });
    this.letChoose(false);
  }

  /** No need to update the list: it is notified of the new file. */
  async add(): Promise<void> {
    const { deliveryEngine, recordId } = this.screen;
    if (!recordId) return;
    try {
      await request(deliveryEngine, "DPXDELIVERY.ATTACH_FILE", { recordId });
    } catch (reason) {
      this.explain(reason);
    }
  }

  /** Tells the technician why a file couldn't be added. */
  explain(reason: unknown): void {
    const { fileSizeExceeded, fileSizeLimitName } = (reason ?? {}) as FileRefusal;
    if (!fileSizeExceeded) {
      // The explanation is joined directly to the sentence, with no space or full stop in between.
      const noRoom = explainNoRoom(reason);
      const text = noRoom
        ? translatePageWords("The file could not be added") + noRoom
        : translatePageWords("The file could not be added. Please try again.");
      KLOR.Msg.toast({ text });
      return;
    }
    const text = translatePage("TAG0019", "File size is greater than maximum allowed file size.");
    this.screen.deliveryEngine.showMessage({ type: "ERROR", text: `${text} (${fileSizeLimitName})`, buttons: ["OK"] });
  }
}
