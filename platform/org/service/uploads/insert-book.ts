/** For each new record, the device with the local id, and the org's id. */
export type KeptInserts = [string, string][];

/**
 * Remembers for good which record came from which device under which local id. If an answer gets lost, the device sends its new
 * records again, and they must not be stored twice.
 */
export class InsertBook {
  readonly #ids = new Map<string, string>();

  find(device: string, localId: string): string | undefined {
    return this.#ids.get(`${device} ${localId}`);
  }

  note(device: string, localId: string, id: string): void {
    this.#ids.set(`${device} ${localId}`, id);
  }

  /** Replaces the local ids in a text by the org's ids. */
  translate(device: string, text: string): string {
    return text.replace(/\b\w*local_\d+(_\d+)?/g, (localId) => this.find(device, localId) ?? localId);
  }

  kept(): KeptInserts {
    return [...this.#ids];
  }

  restore(inserts: KeptInserts): void {
    for (const [key, id] of inserts) this.#ids.set(key, id);
  }

  clear(): void {
    this.#ids.clear();
  }
}
