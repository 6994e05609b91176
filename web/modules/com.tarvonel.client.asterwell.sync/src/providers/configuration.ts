/*
 * Gathers the office's settings, has two nested providers download describes and layouts, and,
 * outside an initial sync, fetches the stored templates again. The answers to its own requests
 * stay in private fields until `cleanup` turns them into SQL statements, so `cleanup` has to come
 * after `perform`. It returns the nested providers' statements with its own, so that a caller has
 * to handle only this one provider.
 */
import { KLOR } from "#lib/utils";
import type { Sql } from "#lib/utils/sql";
import type { ExplorerConfiguration } from "#modules/com.tarvonel.client.asterwell.offline.model/src/configuration/explorer-configuration";
import { readTemplates } from "#modules/com.tarvonel.client.asterwell.offline.model/src/configuration/stored-configuration";
import type { ProductTemplate } from "#modules/com.tarvonel.client.asterwell.offline.model/src/requests";
import { deleteFrom, insertInto } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/statements";
import { creatingAnew, creatingIfMissing } from "../own-tables.ts";
import { DescribeObjectProvider } from "./object-describes.ts";
import { DescribeLayoutProvider } from "./record-type-layouts.ts";
import { SyncProvider } from "./sync-provider.ts";
import { fetchTemplates, storing } from "./templates.ts";

/** Downloads the office's settings and the describes of the org's objects. */
export class ConfigSyncProvider extends SyncProvider {
  protected readonly messages = {
    beforerun: "Before starting config sync",
    step: "Starting Config Sync",
    success: "Config sync finished successfully",
    status: "cleaning up config sync provider",
  };

  readonly #objects = new DescribeObjectProvider(this.sync);
  readonly #layouts = new DescribeLayoutProvider(this.sync);
  #configuration: ExplorerConfiguration = {};
  #templates: ProductTemplate[] = [];

  protected async perform(): Promise<void> {
    this.#configuration = await this.sync.askService("getUserConfiguration");
    // Without this check, `cleanup` would replace the stored settings with an empty object.
    if (Object.keys(this.#configuration).length === 0) throw new Error("The org has sent no configuration");
    await this.#objects.run();
    await this.#layouts.run();
    if (this.sync.isInitial) return; // an initial sync downloads the templates with the machines
    // Asks only for templates that the device already has. One that the org doesn't return yields
    // no statement in `cleanup`, so its stored row stays.
    const stored = await readTemplates();
    this.#templates = await fetchTemplates(
      this.sync,
      stored.map(({ sfdcId }) => sfdcId),
    );
  }

  /** A configuration sync keeps the technician's screen settings, and templates that the org no longer has. */
  override cleanup(): Sql[] {
    // The order matters: `Configuration` must exist before its `user` row is deleted and inserted
    // again, which leaves exactly one such row. `FieldDescribe` is emptied before the nested
    // providers' statements, so that rows they add to it survive. After an initial sync,
    // `#templates` is still empty and adds nothing.
    return [
      ...(this.sync.isInitial ? creatingAnew("Configuration") : [creatingIfMissing("Configuration")]),
      deleteFrom("Configuration", { Type: "user" }),
      insertInto("Configuration", { Type: "user", Key: "", Value: JSON.stringify(this.#configuration) }),
      ...this.#templates.flatMap(storing),
      ...creatingAnew("FieldDescribe"),
      ...this.#objects.cleanup(),
      ...this.#layouts.cleanup(),
    ];
  }
}

KLOR.Package("com.tarvonel.client.asterwell.sync.service.impl").Class("ConfigSyncProvider", ConfigSyncProvider);
