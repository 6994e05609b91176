import { explorerConfiguration, explorerTemplate } from "#org/configuration/explorer";
import { textRows } from "#org/configuration/settings";
import { objectOf } from "#org/crm/objects";
import { readMoment } from "#org/crm/times";
import { wordsFor } from "#org/crm/words";
import { Refusal } from "#org/refusal";
import type { Method } from "#org/service/method";

interface Status {
  success: boolean;
  recId?: string;
  message?: string;
}
type Sent = Record<string, unknown> & { Id: string };
type NewRecord = Record<string, unknown> & { attributes: { type: string; localId?: string } };

export const getUserConfiguration: Method = ({ crm }) => explorerConfiguration(wordsFor(crm));

export const getTranslations: Method = ({ crm }) =>
  textRows(String(crm.user["LanguageLocaleKey"])).map(({ tag_id, value }) => ({ Key: tag_id, Text: value }));

export const getTemplates: Method<{ templateIds?: string[] }> = ({ body: { templateIds = [] } }) =>
  [...new Set(templateIds)].flatMap((sfdcId) => {
    const template = explorerTemplate(sfdcId);
    return template ? { sfdcId, ...template } : [];
  });

/**
 * Stores new records of the installed base, and returns their results in the same order. A record that is sent again with the
 * same local id isn't stored a second time.
 */
export const insertRecords: Method<{ records?: NewRecord[] }> = ({ crm, state: { insertBook }, body }) => ({
  recordsStatus: (body.records ?? []).map((record) =>
    attempt(() => {
      const { type, localId } = record.attributes;
      const known = localId && insertBook.find(crm.user.Id, localId);
      if (known) return known;
      const { Id } = crm.insert(type, record);
      if (localId) insertBook.note(crm.user.Id, localId, Id);
      return Id;
    }),
  ),
});

/** Stores changes, unless somebody, even the same person, has changed the record since the explorer's last sync. */
export const updateRecords: Method<{
  lastSyncTimestamp?: string;
  updateRecordsList?: { objectName: string; records: Sent[] }[];
}> = ({ crm, body: { lastSyncTimestamp = "", updateRecordsList = [] } }) => {
  const lastSync = readMoment(lastSyncTimestamp) ?? "";
  const changes = updateRecordsList.flatMap(({ records }) => records);
  for (const record of changes) checkTypes(record);
  return {
    recordsStatus: changes.map((record) => {
      const current = crm.find(record.Id);
      const isChanged = current && String(current["LastModifiedDate"]) >= lastSync;
      if (isChanged) return { success: false, recId: record.Id, message: "LMD conflict" };
      return { recId: record.Id, ...attempt(() => crm.update(record.Id, record).Id) };
    }),
  };
};

/** Refuses the whole request if a number, time or id in it is an empty text. */
function checkTypes(record: Sent): void {
  const types = ["int", "double", "currency", "percent", "date", "datetime", "time", "reference"];
  const wrong = objectOf(record.Id)?.fields.find(({ name, type }) => record[name] === "" && types.includes(type));
  if (wrong) throw new Refusal(400, `${wrong.name}: an empty text is no ${wrong.type}`);
}

function attempt(change: () => string): Status {
  try {
    return { success: true, recId: change() };
  } catch (error) {
    if (error instanceof Refusal) return { success: false, message: error.message };
    throw error;
  }
}
