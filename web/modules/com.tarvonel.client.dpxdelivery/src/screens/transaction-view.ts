import type { Event } from "#lib/api";
import { View, type ViewSettings } from "#modules/com.tarvonel.client.dpxconsole/src/screens";
import type { Model } from "#toolkit/toolkit";
import type { ChosenRecord, DeliveryEngineImpl, DPXPageReferenceField } from "../engine.ts";
import { chosenRecordOf } from "./lookup/chosen-record.ts";

type ApplicationState = string | { newState?: string };

/** What a view leaves on its console app for the view that it opens. */
interface HandOver {
  /** The field to look up a record for. */
  currentLookupField?: DPXPageReferenceField;
  /** The line to edit, as it stands in its list. */
  editRecordStore?: Model;
}

/** A screen of an open transaction. */
export class TransactionView<Settings extends ViewSettings = ViewSettings> extends View<Settings> {
  /** Set while the view opened by a tap on an editor is on screen. Further taps do nothing then. */
  __disabled = false;
  /** The same while a line is being opened or added. */
  __selected = false;

  override get deliveryEngine(): DeliveryEngineImpl {
    return this.getDeliveryEngine() as DeliveryEngineImpl;
  }

  get handOver(): HandOver {
    return this.console as HandOver;
  }

  get currentLookupField(): DPXPageReferenceField | undefined {
    return this.handOver.currentLookupField;
  }

  set currentLookupField(field: DPXPageReferenceField | undefined) {
    this.handOver.currentLookupField = field;
  }

  /** A chosen record also fills the fields that are mapped from it. */
  executeFieldMappings(field: DPXPageReferenceField, chosen: ChosenRecord): void {
    field.owner.executeFieldMappings(field, chosenRecordOf(chosen, field));
  }

  /** Shows what the technician has changed in a laptop's explorer as soon as they come back from its window. */
  protected __followExplorer(): void {
    // not while a save or an event is running: what was read before it would replace its result
    const follow = () => this.isApplicationBlocked() || void this.deliveryEngine.followExplorer();
    window.addEventListener("focus", follow, { signal: this.__lifetime });
  }

  /** Covers the view while the engine is at work. */
  protected __followEngine(): void {
    this.bind(this.deliveryEngine.getEventBus(), "DPXDELIVERY.CHANGE_APP_STATE", this.changeApplicationState, this);
  }

  changeApplicationState({ data }: Event<ApplicationState>): void {
    const state = typeof data === "string" ? data : data?.newState;
    if (state === "block") this.blockApplication();
    else this.unblockApplication();
  }
}
