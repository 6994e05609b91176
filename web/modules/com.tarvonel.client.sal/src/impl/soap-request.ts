import { EventDispatcher } from "#lib/api";
import { escapeMarkup, KLOR } from "#lib/utils";
import type { RequestOptions } from "./online-request.ts";

const ENVELOPE = "http://schemas.xmlsoap.org/soap/envelope/";

/** Writes the envelope of a call to the CRM server's SOAP API. */
export class SoapRequest extends EventDispatcher {
  constructor(readonly _options: RequestOptions = {}) {
    super();
  }

  /** The whole text of a call of the method. The data are members, or XML that is written already. */
  _getData(soapData: string | object, { methodName }: { methodName: string }): string {
    const session = `<sessionId>${escapeMarkup(this._options.sessionId ?? "")}</sessionId>`;
    const call = `<${methodName}>${this._argument(KLOR.toXML(soapData))}</${methodName}>`;
    return `<e:Envelope xmlns:e="${ENVELOPE}"><e:Header>${session}</e:Header><e:Body>${call}</e:Body></e:Envelope>`;
  }

  protected _argument(data: string): string {
    return data;
  }
}

/** Writes the call of an org's own web service, whose methods take one argument. */
export class WSSoapRequest extends SoapRequest {
  protected override _argument(data: string): string {
    return `<request>${data}</request>`;
  }
}

const impl = KLOR.Package("com.tarvonel.client.sal.impl");
impl.Class("SoapRequest", SoapRequest);
impl.Class("WSSoapRequest", WSSoapRequest);
