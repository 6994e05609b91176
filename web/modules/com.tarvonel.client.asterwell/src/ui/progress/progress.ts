/*
 * Draws a progress bar above a set of pictures and moves it as the explorer's sync reports its
 * status. The panel subscribes when it is initialized. From then on a start event sets the step
 * count to zero and each step event raises it by one. The title doesn't come from these events: it
 * is set through handleFocus or directly.
 */
import type { Event } from "#lib/api";
import {
  explorerSync,
  type SyncStatus,
  type SyncType,
} from "#modules/com.tarvonel.client.asterwell.offline.model/src/sync-service";
import { KLORCarousel, KLORProgressBar } from "#modules/com.tarvonel.client.asterwell.ui.components/src/widgets";
import { type Tag, translate, translateWords } from "#modules/com.tarvonel.client.asterwell.utils/src/translation";
import { type Defaults, define, Panel } from "#toolkit/toolkit";
import type { Root as Metamodel } from "../../metamodel/root.ts";
import type { ScreenOptions } from "../screen.ts";

/**
 * A type that is missing here gets an empty title, and its start doesn't set the bar back.
 */
const TITLES: { [Type in SyncType]?: Tag } = {
  initial: "GRLENS001_TAG042",
  reset: "GRLENS001_TAG042",
  ib: "GRLENS001_TAG043",
  config: "GRLENS001_TAG122",
  purge: "GRLENS001_TAG103",
};

export interface ProgressFocus {
  syncType: SyncType;
}

/** Shows the progress of a sync. */
export class Progress extends Panel<ScreenOptions> {
  static override readonly options: Defaults<Progress> = {
    ...Panel.options,
    cls: "explorer-progress",
    layout: "vbox",
    title: "",
  };

  readonly meta!: Metamodel;
  readonly #bar = KLORProgressBar.create();
  readonly #sync = explorerSync();
  /**
   * Counts the steps that have begun, not those that are finished.
   */
  #stepCount = 0;

  override initialize(): void {
    super.initialize();
    const pictures = KLORCarousel.create({ cls: "explorer-pictures", flex: 1 });
    pictures.setContent("<i></i><i></i><i></i>");
    this.add([this.#bar, pictures]);
    // The method is handed over unbound and uses private members, so the panel goes along as its
    // receiver.
    this.#sync.bind<Event<SyncStatus>, Progress>("SYNC.STATUS", this.#followSync, this);
  }

  handleFocus({ syncType }: ProgressFocus): void {
    const title = TITLES[syncType];
    this.setProgressTitle(title && `${translate(title)}...`);
  }

  setProgressTitle(title = ""): void {
    this.setTitle(title);
  }

  /** The sync reports each step when it begins. */
  #followSync({ data }: Event<SyncStatus>): void {
    // With four steps in total, the third one moves the bar to 3 / 4 = 0.75 when it begins, and
    // the bar is full as soon as the last one starts.
    if (data?.type === "start" && TITLES[data.syncType!]) this.#show(0);
    else if (data?.type === "step") this.#show(this.#stepCount + 1, translateWords(data.msg ?? ""));
  }

  #show(stepCount: number, text = ""): void {
    this.#stepCount = stepCount;
    // The total is read anew each time, so a total that changes between steps counts from the next
    // one on.
    this.#bar.updateProgress(stepCount / this.#sync.totalStepCount, text);
  }
}

define("com.tarvonel.client.asterwell.progress.Progress", "asterwell.progress", Progress);
