/*
 * Takes the device's position during a sync, queues it as a report in the UserGPSLog table and
 * sends the queued reports to the server. A run settles consent first, then builds one report and
 * stores it if the place has changed or couldn't be read. Next the place may go to the server as
 * the technician's home, and the outcome decides whether it is cached and the queue is sent. The
 * cached place is what the next run compares with, while unsent reports wait in the table.
 */
import { DatetimeUtil } from "#lib/datetimeutils";
import { KLOR } from "#lib/utils";
import { sql } from "#lib/utils/sql";
import {
  Facade,
  hasConnection,
  type ServiceRequestError,
} from "#modules/com.tarvonel.client.offline.sal.model/src/nativeservice";
import type { Row } from "#modules/com.tarvonel.client.offline.sal.model/src/tables";
import { insertInto } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/statements";
import { deviceType } from "../sync-step/client-info.ts";
import { runSql, trySql } from "../sync-step/device-requests.ts";
import { askServer } from "../sync-step/server-requests.ts";
import { readCache, writeCache } from "../sync-step/sync-times.ts";
import { readUserInfo } from "../sync-step/user-info.ts";
import { SyncStep } from "../sync-step.ts";
import { LOCATION_CONSENT, readValues } from "../synchronizer/sync-settings.ts";

const LAST_PLACE = "TECH_LOC_DETAILS";
const MOST_ROWS = "Location History Records to cache";
const MOVES_HOME = "Set Technician Location";
const REFUSED = "Application Location Service Setting is disabled by the User";
const FAILED = "Location Coordinates fetch from Server Failed ";
const LONGEST_REASON = 80;

type Report = Omit<Row<"UserGPSLog">, "local_id">;

interface Place {
  lat: string;
  lng: string;
  /** True if the server has stored the place as the technician's home, or doesn't need it. */
  wasTechHomeUpdateSuccess?: boolean;
}

/** Notes where the technician is, if they allow it, and reports the places to the server. */
export class SyncLocationData extends SyncStep {
  protected override async perform(): Promise<void> {
    const consent = await this.#consent();
    if (consent === undefined) return;
    const report = consent === "ALLOW" ? await this._getGeolocationAndUpdate() : reportOf("Failure", REFUSED);
    const place: Place = { lat: String(report.Latitude), lng: String(report.Longitude) };
    // A failure has no coordinates to compare, so it is logged in each run that meets one. An
    // unchanged place adds no report, but the run goes on if the server hasn't yet accepted that
    // place as the home.
    if (report.Status === "Failure" || (await this._checkForLocationChange(place))) {
      await this._insertLocationRecord(report);
    } else if ((await this.#lastPlace())?.wasTechHomeUpdateSuccess) {
      return;
    }
    // Has to come before the place is cached, because it sets wasTechHomeUpdateSuccess on this
    // same object. If it returns false, the older place stays in the cache and a move counts as
    // new again in the next run.
    if (!(await this._updateTechHomeLocation(place))) return;
    // A failed report has empty coordinates, which must not replace the last known place. The
    // queue is still sent, so the server hears of failures too.
    if (place.lat && place.lng) await writeCache(this, LAST_PLACE, JSON.stringify(place));
    await this._updateLocationRecordsToServer();
  }

  /**
   * On phones and tablets a missing answer counts as consent. On a laptop, or while the technician is just being asked, it
   * doesn't.
   */
  async #consent(): Promise<string | undefined> {
    const stored = await readCache(this, LOCATION_CONSENT);
    if (stored) return stored;
    const console = KLOR.getCurrentApplication() as { checkForMessageId?(itemId: string): boolean } | undefined;
    if (this.__clientType === "laptop" || console?.checkForMessageId?.("toolsSyncWindow")) return undefined;
    await writeCache(this, LOCATION_CONSENT, "ALLOW");
    return "ALLOW";
  }

  async _getGeolocationAndUpdate(): Promise<Report> {
    try {
      const { data } = await this.__track(Facade.createLocationTrackingRequest().execute());
      const { lat = "", lng = "" } = KLOR.toObject<{ location?: Partial<Place> } | undefined>(data)?.location ?? {};
      const isNorthEast = Number(lat) >= 0 && Number(lng) >= 0;
      const information = isNorthEast ? "Location Coordinates fetch from Server was Success" : "";
      return reportOf("Success", information, { lat, lng });
    } catch (error) {
      // An error that carries no response is itself used as the text of the report.
      const { data, permission } = (error as ServiceRequestError).response ?? { data: error };
      // The texts must match exactly: REFUSED is both what the device's answer is compared with
      // and what the report then says.
      const isForbidden = this.__clientType === "mobile" && permission === REFUSED;
      return reportOf("Failure", isForbidden ? REFUSED : FAILED + String(data).slice(0, LONGEST_REASON));
    }
  }

  async _checkForLocationChange({ lat, lng }: Place): Promise<boolean> {
    const last = await this.#lastPlace();
    // Compared as numbers, so "52.50" and "52.5" are the same place. Without a cached place, the
    // first reading counts as a change.
    return !last || Number(last.lat) !== Number(lat) || Number(last.lng) !== Number(lng);
  }

  /** If there are already as many reports as the office wants to keep, the oldest one is deleted. */
  async _insertLocationRecord(report: Report): Promise<void> {
    const { [MOST_ROWS]: most = "100" } = await readValues("MobileDeviceSettings", "setting_id", [MOST_ROWS]);
    const limit = Number.parseInt(most, 10); // even with 0, the latest report stays until it is sent
    const isFull = sql`(SELECT count(*) FROM UserGPSLog) >= ${Number.isNaN(limit) ? 100 : limit}`;
    // Deleting comes first, so that the new report is never the one that goes. With a limit of 100
    // and 100 rows, one goes and one comes. After the limit has been lowered to 50, the table
    // stays at 100 until reports are sent, since each insert removes one row at most.
    await trySql(this, {
      queryArray: [
        sql`DELETE FROM UserGPSLog WHERE local_id = (SELECT min(local_id) FROM UserGPSLog) AND ${isFull}`,
        insertInto("UserGPSLog", report as Row<"UserGPSLog">),
      ],
    });
  }

  /** Returns whether the reports should be sent. */
  async _updateTechHomeLocation(place: Place): Promise<boolean> {
    const { [MOVES_HOME]: movesHome } = await readValues("MobileDeviceSettings", "setting_id", [MOVES_HOME]);
    // Without this setting nothing is sent, neither the home nor the queued reports, and the place
    // isn't cached.
    if (movesHome === undefined) return false;
    place.wasTechHomeUpdateSuccess = true;
    // There is no home to update here, so the flag stays true and later runs at the same place can
    // end early.
    if (String(movesHome).toLowerCase() !== "true" || !place.lat || !place.lng) return true;
    if (!(await this.#isConnected())) return false;
    const valueMap = [
      { key: KLOR.getCustomFieldName("Latitude"), value: place.lat },
      { key: KLOR.getCustomFieldName("Longitude"), value: place.lng },
    ];
    const reply = await askServer(this, {
      methodName: "DataSyncRequest",
      mayBeSilent: true,
      data: { eventType: "SYNC", eventName: "TECH_LOCATION_UPDATE", valueMap: [{ key: "Fields", valueMap }] },
    });
    // A reply without success still lets the place be cached, but with false, so the next run
    // tries again even if the technician hasn't moved. No reply at all also holds back the
    // reports.
    place.wasTechHomeUpdateSuccess = reply?.success === true;
    return Boolean(reply);
  }

  async _updateLocationRecordsToServer(): Promise<void> {
    if (!(await this.#isConnected())) return;
    const { UserId } = await readUserInfo(this);
    const rows = await runSql<Row<"UserGPSLog">>(this, sql`SELECT * FROM UserGPSLog ORDER BY local_id`);
    const entry = (name: string, value: unknown) => ({ key: KLOR.getCustomFieldName(name), value });
    const reply = await askServer(this, {
      methodName: "DataSyncRequest",
      mayBeSilent: true,
      data: {
        eventType: "SYNC",
        eventName: "LOCATION_HISTORY",
        valueMap: rows.map((row) => ({
          key: "Record",
          valueMap: [
            entry("Latitude", row.Latitude),
            entry("Longitude", row.Longitude),
            entry("Status", row.Status),
            entry("Device_Type", row.Device_Type),
            entry("Additional_Info", row.Additional_Info),
            ...(UserId ? [entry("User", UserId)] : []),
            entry("Time_Recorded", row.Time_Recorded),
          ],
        })),
      },
    });
    // The rows are sorted, so this is the highest id that was sent. Reports stored with higher ids
    // during the request are kept, and without a reply all rows stay for a later run.
    const last = rows.at(-1)?.local_id;
    if (reply && last) await trySql(this, { query: sql`DELETE FROM UserGPSLog WHERE local_id <= ${last}` });
  }

  async #lastPlace(): Promise<Place | undefined> {
    return KLOR.toObject<Place | undefined>((await readCache(this, LAST_PLACE)) || undefined);
  }

  async #isConnected(): Promise<boolean> {
    const isConnected = await this.__track(hasConnection());
    if (!isConnected) this.__onConnectionLoss("Connection Lost");
    return isConnected;
  }
}

/**
 * Called without a place for failures, which leaves both coordinates empty. The time is taken
 * here, in GMT, and not when the report is sent.
 */
function reportOf(
  Status: Report["Status"],
  Additional_Info: string,
  { lat, lng }: Place = { lat: "", lng: "" },
): Report {
  return {
    Status,
    Additional_Info,
    Latitude: lat,
    Longitude: lng,
    Device_Type: deviceType(),
    Time_Recorded: DatetimeUtil.getCurrentDatetimeGMT(DatetimeUtil.getSaveFormat("datetime")),
  };
}

KLOR.Package("com.tarvonel.client.sync.api").Class("SyncLocationData", SyncLocationData);
