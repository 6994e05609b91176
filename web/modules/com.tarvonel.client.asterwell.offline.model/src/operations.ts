/**
 * What each request of the explorer does: package "com.tarvonel.client.asterwell.offline.model.operations". Edits are written
 * like this, so that the change log matches the records and the next sync sends them:
 *
 *     await SyncData.writeRecords([{ objectName, operation: "update", values: { Id, Name: "Hall 3" } }]);
 */
import "./operations/apply-field-update.ts";
import "./operations/clone-records.ts";
import "./operations/create-records.ts";
import "./operations/delete-records.ts";
import "./operations/fetch-toplevel-accounts.ts";
import "./operations/find-by-ib.ts";
import "./operations/find-products.ts";
import "./operations/find-selected-ib-record.ts";
import "./operations/get-all-child-ibs.ts";
import "./operations/get-all-parent-ibs.ts";
import "./operations/get-custom-field-name.ts";
import "./operations/get-ib-reference-field.ts";
import "./operations/get-ib-search-config.ts";
import "./operations/get-loc-acc-details.ts";
import "./operations/get-locations.ts";
import "./operations/get-lookup-config.ts";
import "./operations/get-metadata.ts";
import "./operations/get-more-ibs.ts";
import "./operations/get-page-data.ts";
import "./operations/get-page-layout.ts";
import "./operations/get-records.ts";
import "./operations/get-top-level-ibs.ts";
import "./operations/get-translations.ts";
import "./operations/ferrodesk-records.ts";
import "./operations/ferrodesk-requests.ts";
import "./operations/save-multiple-records.ts";
import "./operations/save-record.ts";
import "./operations/save-state.ts";
import "./operations/search-install-base.ts";
import "./operations/sync-conflicts.ts";
import "./operations/technical-attributes.ts";
import "./operations/update-ib-hierarchy.ts";
import "./operations/update-record-name-table.ts";
