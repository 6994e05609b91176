/*
 * Collects the parts of one request to Ferrodesk through chained calls and sends it with
 * `execute`. The setters write into one shared request object and return the instance, so their
 * order matters only where two of them set the same part. The answer comes back as a reply object,
 * whether the request succeeded or threw.
 */
import { BaseObject } from "#lib/api";
import { Deferred, KLOR, type Outcome } from "#lib/utils";
import type { DataAccess } from "#modules/com.tarvonel.client.offline.sal.model/src/nativeservice/laptop-requests";
import { accessData } from "#modules/com.tarvonel.client.offline.sal.model/src/nativeservice/other-application";
import { isFerrodeskThere } from "../ferrodesk.ts";

type Reply = { success: boolean; data: string } | [];

interface FieldValue {
  name: string;
  value: unknown;
}

/**
 * Requests to Ferrodesk for an office's own code:
 *
 *     await new API().method("CLEARLOCKS").recordIds([machineId]).execute();
 */
export class API extends BaseObject {
  readonly #access: DataAccess & { fields: object[] } = { method: "SELECT", fields: [], criteria: [], recordIds: [] };

  method(method: DataAccess["method"]): this {
    return this.#set({ method });
  }

  objectName(objectName: string): this {
    return this.#set({ objectName });
  }

  /**
   * Adds to the fields given so far, whereas `record` replaces them: call `record` first when
   * combining the two.
   */
  addField(name: string, value: unknown): this {
    return this.#set({ fields: [...this.#access.fields, { name, value }] });
  }

  record(fields: FieldValue[]): this {
    return this.#set({ fields });
  }

  recordIds(recordIds: string[]): this {
    return this.#set({ recordIds });
  }

  criteria(criteria: (FieldValue & { operator: string })[]): this {
    return this.#set({ criteria });
  }

  /**
   * Resolves with Ferrodesk's answer, or with an empty list on a device without Ferrodesk. Callbacks run with `context` as
   * `this`.
   */
  execute(context: unknown = this): Outcome<Reply> {
    const answer = new Deferred<Reply>();
    // The request object is read only after the check for Ferrodesk, so a setter called right
    // after `execute` still changes this request.
    void this.#send().then((reply) => answer.resolveWith(context, [reply]));
    return answer.promise();
  }

  async #send(): Promise<Reply> {
    if (!(await isFerrodeskThere())) return [];
    try {
      // Only the first element of the answer is passed on, or an empty text if there is none.
      const [data = ""] = await accessData(this.#access);
      return { success: true, data };
    } catch (reason) {
      return { success: false, data: String(reason) };
    }
  }

  #set(given: Partial<DataAccess>): this {
    Object.assign(this.#access, given);
    return this;
  }
}

KLOR.Package("com.tarvonel.client.asterwell.offline.model.utils").Class("API", API);
