import { BaseObject } from "#lib/api";
import type { ValueSource } from "#modules/com.tarvonel.client.offline.sal.model/src/dpxdeliveryoperations";
import type { DPXPageModelBinding, Validation } from "./fields/binding.ts";
import { storedValue } from "./values.ts";

/** A record whose fields are tied to editors: the header of a page, or the line that is being edited. */
export abstract class BoundRecord extends BaseObject {
  protected readonly bindings: DPXPageModelBinding[] = [];
  readonly #byPath: Record<string, DPXPageModelBinding | undefined> = Object.create(null);

  addBinding<Binding extends DPXPageModelBinding>(binding: Binding): Binding {
    this.bindings.push(binding);
    this.#byPath[binding.path] = binding;
    return binding;
  }

  /** The bindings by path. */
  getBindingHash(): Readonly<Record<string, DPXPageModelBinding | undefined>> {
    return this.#byPath;
  }

  /**
   * Shows the record in its editors. With `keepsInput` it leaves those alone in which somebody has begun to change something. A
   * field on which others depend is shown before them: their editors drop their values when their choices change, and get them
   * back when they are shown.
   */
  executeBinding(keepsInput = false): void {
    const leadersFirst = this.bindings.filter((binding) => !keepsInput || binding.isOpenToRecord);
    leadersFirst.sort((a, b) => a.rank - b.rank);
    for (const binding of leadersFirst) binding.executeBinding();
  }

  /** A field that stands in several places shows in all of them what was entered in one. */
  share(changed: DPXPageModelBinding): void {
    const value = changed.getValue();
    for (const other of this.bindings) {
      const isTwin = other !== changed && other.path === changed.path && other.isEdited;
      if (isTwin && JSON.stringify(other.getValue()) !== JSON.stringify(value)) other.setValue(value);
    }
  }

  validateBindings(): Validation[] {
    return this.bindings.map((binding) => binding.validateBinding());
  }

  /** What a field holds now, be it in its editor or in the record alone. References are pairs of id and name. */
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
  /** Whether the org has the record, and takes no changes of it from the technician. */
  abstract get isLocked(): boolean;
  /** The value in the form in which the record holds it. */
  abstract getReferenceValueFromPath(path: string): unknown;
  abstract setReferenceValueToPath(path: string, value: unknown): void;
  /** Takes a plain value, or a pair. */
  abstract setValueToPath(path: string, value: unknown): void;
}
