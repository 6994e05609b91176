/*
 * Turns a request into a copy with the address, headers and body that its protocol needs. Fields
 * set after the spread replace the caller's, and the request passed in stays unchanged.
 */
import { KLOR } from "#lib/utils";
import { RPRuntimeMode, SoapRequest, WSSoapRequest } from "#modules/com.tarvonel.client.sal/src/impl";
import type { ServerRequest } from "../api.ts";

/**
 * Goes into both the SoapRequest and its address, so that the two agree.
 */
const SOAP_VERSION = "28";
const REST_VERSION = "v24.0";

/** Completes a request with the address, headers and body of its protocol. SOAP services also need the session. */
export function addressed(request: ServerRequest, sessionId = ""): ServerRequest {
  const { protocol, methodName = "", soapData = "", endPoint = "", restUrl = "" } = request;
  const server = new RPRuntimeMode();
  const method = request.method ?? "POST";
  const headers = { SOAPAction: methodName, "Content-Type": "text/xml" };
  const soap = soapData as string | object;
  switch (protocol) {
    case "SOAP": {
      const envelope = new SoapRequest({ sessionId, apiVersion: SOAP_VERSION })._getData(soap, { methodName });
      return { ...request, method, headers, uri: server.getSoapUrl("", SOAP_VERSION), data: envelope };
    }
    case "WSSOAP": {
      const envelope = new WSSoapRequest({ sessionId, endPoint })._getData(soap, { methodName });
      return { ...request, method, headers, uri: server.getApexSoapUrl(endPoint), data: envelope };
    }
    case "REST": {
      const uri = server.getUrl(restUrl, REST_VERSION);
      // Uses GET and an empty body, whatever method or data the caller gave.
      return { ...request, method: "GET", headers: { "Content-Type": "application/json" }, uri, data: "" };
    }
    default: {
      // A request without a protocol keeps its own headers and data. A describe, for example, also
      // brings its own uri and GET.
      const uri = request.uri ?? `/services/apexrest/${KLOR.OrgNamespace}/klor/MobServiceIntf/${methodName}`;
      return { ...request, method, uri };
    }
  }
}
