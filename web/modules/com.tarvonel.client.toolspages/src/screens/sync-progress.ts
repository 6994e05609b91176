import { translate } from "#toolkit/core/texts";
import { type BoxPanelOptions, KLORVertPanel, type Progressbar } from "#toolkit/shared/controls";
import type { Defaults, Item } from "#toolkit/toolkit";

export interface SyncProgressOptions extends BoxPanelOptions {
  message?: string;
  /** Whether to show the pictures here; some screens have them elsewhere. */
  hasTutorial?: boolean;
  /** Adds a small bar that keeps moving while the sync is working. */
  showSubProgress?: boolean;
}

/** The progress of a sync, with pictures that introduce the application meanwhile. */
export class SyncProgress extends KLORVertPanel<SyncProgressOptions> {
  static override readonly options: Defaults<SyncProgress> = {
    ...KLORVertPanel.options,
    width: "100%",
    height: "100%",
  };

  #subProgress = 0;

  protected override __prepare(settings: SyncProgressOptions): SyncProgressOptions {
    const { message = "", hasTutorial = true, showSubProgress = false, ...others } = settings;
    return super.__prepare({
      halign: "center",
      valign: "center",
      cls: "tools-progress",
      ...others,
      items: [
        { xtype: "klor.label", itemId: "syncProgressMessage", cls: "tools-progress-message", text: message },
        { xtype: "klor.progressbar", itemId: "syncProgressBar", width: "100%", message: message || "Sync", busy: true },
        ...(showSubProgress
          ? [{ xtype: "klor.progressbar", itemId: "subSyncProgressBar", width: "100%" } as Item]
          : []),
        { xtype: "klor.label", itemId: "syncProgressCurrent", cls: "tools-resetapp-progress-message" },
        ...(hasTutorial ? [{ ...tutorial(), interval: 5000 } as Item] : []),
      ],
    });
  }

  updateProgress(currentStep: number, totalSteps: number, description = ""): void {
    this.down("#syncProgressCurrent")?.setHtml(this.__lineOf(currentStep, totalSteps, description));
    this.down<Progressbar>("#syncProgressBar")?.updateProgress(percentOf(currentStep, totalSteps));
  }

  updateSubProgress(): void {
    this.#subProgress = this.#subProgress >= 100 ? 0 : this.#subProgress + 10;
    this.down<Progressbar>("#subSyncProgressBar")?.updateProgress(this.#subProgress);
  }

  protected __lineOf(currentStep: number, totalSteps: number, description: string): string {
    const [step, of] = [translate("IPAD018_TAG089", "Step"), translate("IPAD018_TAG123", "of")];
    return `${step} ${currentStep} ${of} ${totalSteps}${description ? `- ${description}` : ""}`;
  }
}

/** A run without steps has an empty bar, since its progress is unknown. */
function percentOf(step: number, total: number): number {
  return total > 0 ? Math.round((step / total) * 100) : 0;
}

/** Five pictures in turn, supplied by the theme. */
export function tutorial(): Item {
  const pictures = Array.from({ length: 5 }, (_, index) => ({
    xtype: "klor.image",
    cls: `tools-sync-tutorial-image-00${index + 1}`,
  }));
  return { xtype: "klor.carousel", itemId: "syncTutorialPane", cls: "tools-sync-tutorial", items: pictures };
}
