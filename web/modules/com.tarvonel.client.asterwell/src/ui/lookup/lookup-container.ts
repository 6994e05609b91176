/*
 * Wraps a ReferenceField in a container and registers it under a class name and an alias, so that
 * screens can create it by name. The inner field holds the value, and the container's methods only
 * pass calls on to it. A plain TextField is registered beside it.
 */
import { KLOR } from "#lib/utils";
import type { NamedField } from "#modules/com.tarvonel.client.asterwell.offline.model/src/configuration/explorer-configuration";
import { Container, type ContainerOptions, define, TextField } from "#toolkit/toolkit";
import type { ReferenceField, ReferenceOptions } from "./reference-field.ts";

interface LookupContainerOptions extends ContainerOptions {
  label?: string;
  /** The records to choose from, and the fields that are shown and searched. */
  objectName: string;
  /**
   * Null counts as not given, here and for the search columns: both become undefined before they
   * reach the field.
   */
  columns?: NamedField[] | null;
  searchColumns?: NamedField[] | null;
  mvcEvent?: string | null;
  fld?: { readOnly?: boolean; required?: boolean } | null;
}

/** A reference to another record on a screen of another module, which gives it an id and reads one. */
class LookupContainer extends Container<LookupContainerOptions> {
  /**
   * Created while the object is constructed, so __settings must be set by then, and initialize can
   * use the field only afterwards.
   */
  readonly #field = this.#createField();

  #createField(): ReferenceField {
    const { label, objectName, columns, searchColumns, mvcEvent, fld } = this.__settings;
    // No meta is passed, which makes the field search with the columns given here instead of
    // choosing them by the kind of record.
    const settings: ReferenceOptions = {
      label,
      labelAlign: "top",
      required: fld?.required === true,
      disabled: fld?.readOnly === true,
      describe: { name: objectName, label, referenceTo: [objectName] },
      columns: columns ?? undefined,
      searchColumns: searchColumns ?? undefined,
      mvcEvent,
    };
    return KLOR.create<ReferenceField>("com.tarvonel.client.asterwell.ui.comps.ReferenceField", settings);
  }

  override initialize(): void {
    super.initialize();
    this.add(this.#field);
  }

  /**
   * Fires no "change". Null or undefined empties the field, and the name for an id appears later,
   * once it has been read.
   */
  setValue(id: unknown): void {
    this.#field.showStored(id);
  }

  /**
   * Gives the id, or an empty string if nothing is chosen, and not the name on display.
   */
  getValue(): string {
    return this.#field.getStored();
  }

  makeReadOnly(): void {
    this.#field.setDisabled(true);
  }

  getLookupText(): ReferenceField {
    return this.#field;
  }

  /** The whole field opens the search. */
  getLookupBtn(): ReferenceField {
    return this.#field;
  }
}

define("com.tarvonel.client.asterwell.lookup.TextField", "asterwell.referencefield", TextField);
define("com.tarvonel.client.asterwell.lookup.Container", "asterwell.fieldcontainer", LookupContainer);
