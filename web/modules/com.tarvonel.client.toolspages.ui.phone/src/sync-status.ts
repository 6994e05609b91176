import { type StatusCardOptions, SyncStatusCard } from "#modules/com.tarvonel.client.toolspages/src/screens";

export interface SyncStatusOptions extends StatusCardOptions {
  /** Whether the status can be tapped, and the function that handles the tap. */
  enabled?: boolean;
  statusHandler?(): void;
}

/** A card whose status other modules can make tappable. */
export class SyncStatus extends SyncStatusCard {
  #handler?: () => void;
  #statusCls = "";

  protected override __prepare({ enabled, statusHandler, ...settings }: SyncStatusOptions): StatusCardOptions {
    this.setStatusHandler(statusHandler ?? settings.onStatusTap);
    return super.__prepare({ ...settings, onStatusTap: () => this.callStatusHandler() });
  }

  override initialize(): void {
    super.initialize();
    if ((this.__settings as SyncStatusOptions).enabled) this.enable();
  }

  /** Enables only the status, since nothing else on the card can be tapped. */
  override enable(): void {
    this.down("#syncStatus")!.enable();
  }

  override disable(): void {
    this.down("#syncStatus")!.disable();
  }

  setStatusHandler(handler?: () => void, scope: unknown = this): void {
    this.#handler = handler?.bind(scope);
  }

  callStatusHandler(): void {
    if (!this.down("#syncStatus")!.getDisabled()) this.#handler?.();
  }

  /** Replaces the class that was set last. A blank only removes that class; an empty text changes nothing. */
  setStatusCls(cls?: string): void {
    if (!cls) return;
    const status = this.down("#syncStatus")!;
    status.removeCls(this.#statusCls);
    status.addCls(cls);
    this.#statusCls = cls;
  }
}
