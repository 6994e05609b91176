import { BaseObject } from "#lib/api";
import type { ValueSource } from "#modules/com.tarvonel.client.offline.sal.model/src/dpxdeliveryoperations";
import type { DPXPageModelBinding, Validation } from "./fields/binding.ts";
import { storedValue } from "./values.ts";

/** A record whose fields are tied to editors: the header of a page, or the line that is being edited. */
export abstract class BoundRecord extends BaseObject {
  protected readonly bindings: DPXPageModelBinding[] = [];
  readonly #byPath: Record<string, DPXPageModelBinding | undefined> = Object.create(null);

  /** A field may have several bindings. The first one stands for it, unless only a later one has an editor. */
  addBinding<Binding extends DPXPageModelBinding>(binding: Binding): Binding {
    this.bindings.push(binding);
    const first = this.#byPath[binding.path];
    if (!first || (binding.isEdited && !first.isEdited)) this.#byPath[binding.path] = binding;
    return binding;
  }

  removeBinding(binding: DPXPageModelBinding): void {
    this.bindings.splice(this.bindings.indexOf(binding), 1);
  }

  getBindingHash(): Readonly<Record<string, DPXPageModelBinding | undefined>> {
    return this.#byPath;
  }

  /** Shows the record in its editors. With `keepsInput`, editors that the technician has begun to change are left alone. */
  executeBinding(keepsInput = false): void {
    if (keepsInput) this.#shareInput();
    this.show(this.bindings.filter((binding) => !keepsInput || binding.isOpenToRecord));
  }

  /**
   * Fields that others depend on come first: the dependent editors drop their values when their choices change, and get them
   * back when it is their turn.
   */
  protected show(bindings: DPXPageModelBinding[]): void {
    const leadersFirst = bindings.toSorted((a, b) => a.rank - b.rank);
    for (const binding of leadersFirst) binding.executeBinding();
  }

  /** The editors of other modules may not tell when their content changes. */
  #shareInput(): void {
    for (const binding of this.bindings) {
      if (this.#byPath[binding.path] !== binding && binding.isChanged) binding.share();
    }
  }

  /** If a field appears in several places on the page, input in one of them shows in all. */
  share(changed: DPXPageModelBinding): void {
    const value = changed.getValue();
    for (const other of this.bindings) {
      const isTwin = other !== changed && other.path === changed.path && other.isEdited;
      if (isTwin && JSON.stringify(other.getValue()) !== JSON.stringify(value)) other.setValue(value);
    }
  }

  validateBindings(): Validation[] {
    this.#shareInput();
    return this.bindings.map((binding) => binding.validateBinding());
  }

  /** A field's current value, from its editor or, without one, from the record. References are pairs of id and name. */
  getHeldValue(fieldName: string): unknown {
    const binding = this.#byPath[fieldName];
    if (binding) return binding.getValue();
    const value = this.getReferenceValueFromPath(fieldName);
    return (value as { fieldvalue?: unknown } | null | undefined)?.fieldvalue ?? value;
  }

  /** The value that a lookup's filter compares with; for a reference its id. */
  getRelatedValue(fieldName: string, _source?: ValueSource): unknown {
    return storedValue(this.getHeldValue(fieldName)) ?? "";
  }

  /** Whether there is a record to show. */
  abstract get isOpen(): boolean;
  /** Whether the record exists in the org, and the org accepts no changes to it from the technician. */
  abstract get isLocked(): boolean;
  /** The stored value of a field before the technician changed it; undefined in a new record. */
  abstract formerValue(path: string): unknown;
  /** The value as the record holds it. */
  abstract getReferenceValueFromPath(path: string): unknown;
  abstract setReferenceValueToPath(path: string, value: unknown): void;
  /** Takes a plain value, or a pair. */
  abstract setValueToPath(path: string, value: unknown): void;
}
