/** Sends requests to the container, for the database, the server, the files and the device. */
export * from "./nativeservice/abstract-client.ts";
export * from "./nativeservice/connection.ts";
export * from "./nativeservice/facade.ts";
export * from "./nativeservice/file.ts";
export * from "./nativeservice/file-request.ts";
export * from "./nativeservice/http-request.ts";
export * from "./nativeservice/service-request.ts";
export * from "./nativeservice/service-response.ts";
export * from "./nativeservice/session-requests.ts";
export * from "./nativeservice/sql-request.ts";

import "./nativeservice/device-requests.ts";
import "./nativeservice/document-requests.ts";
import "./nativeservice/laptop-requests.ts";
import "./nativeservice/distant-request.ts";
