/** The way to the container: requests for the database, the server, the files and the device. */
export * from "#modules/com.tarvonel.client.offline.sal.model/src/nativeservice/abstract-client";
export * from "#modules/com.tarvonel.client.offline.sal.model/src/nativeservice/facade";
export * from "#modules/com.tarvonel.client.offline.sal.model/src/nativeservice/file";
export * from "#modules/com.tarvonel.client.offline.sal.model/src/nativeservice/file-request";
export * from "#modules/com.tarvonel.client.offline.sal.model/src/nativeservice/http-request";
export * from "#modules/com.tarvonel.client.offline.sal.model/src/nativeservice/service-request";
export * from "#modules/com.tarvonel.client.offline.sal.model/src/nativeservice/service-response";
export * from "#modules/com.tarvonel.client.offline.sal.model/src/nativeservice/session-requests";
export * from "#modules/com.tarvonel.client.offline.sal.model/src/nativeservice/sql-request";

import "#modules/com.tarvonel.client.offline.sal.model/src/nativeservice/device-requests";
import "#modules/com.tarvonel.client.offline.sal.model/src/nativeservice/document-requests";
import "#modules/com.tarvonel.client.offline.sal.model/src/nativeservice/laptop-requests";
import "#modules/com.tarvonel.client.offline.sal.model/src/nativeservice/org-request";
