import { escapeMarkup, KLOR, type Outcome } from "#lib/utils";
import { type CallParameters, RestRequest } from "./online-request.ts";
import { RPRuntimeMode, type SoapService, soapService } from "./runtime-mode.ts";

const ENVELOPE = "http://schemas.xmlsoap.org/soap/envelope/";

/** Calls the CRM server's SOAP API. The answer is an envelope, as text. */
export class SoapRequest extends RestRequest {
  override callAsync({ methodName = "", data }: CallParameters = {}): Outcome {
    return super.callAsync({
      method: "POST",
      data: this._getData(data ?? "", { methodName }),
      headers: { SOAPAction: methodName },
      contentType: "text/xml",
      responseType: "text",
    });
  }

  override _getUrl(): string {
    return new RPRuntimeMode().getSoapUrl("", this._options.apiVersion ?? "28");
  }

  /** The whole text of a method call. The data are an object's members, or finished XML. */
  _getData(soapData: string | object, { methodName }: { methodName: string }): string {
    const { namespace } = this._service();
    const scope = namespace && ` xmlns="${escapeMarkup(namespace)}"`;
    const sessionId = `<sessionId>${escapeMarkup(this._options.sessionId ?? "")}</sessionId>`;
    const session = scope ? `<SessionHeader${scope}>${sessionId}</SessionHeader>` : sessionId;
    const call = `<${methodName}${scope}>${this._argument(KLOR.toXML(soapData))}</${methodName}>`;
    const content = `<e:Header>${session}</e:Header><e:Body>${call}</e:Body>`;
    return `<e:Envelope xmlns:e="${ENVELOPE}">${inAscii(content)}</e:Envelope>`;
  }

  protected _service(): SoapService {
    return soapService("soap-api", { version: this._options.apiVersion ?? "28" });
  }

  protected _argument(data: string): string {
    return data;
  }
}

/**
 * Writes all other characters as numbers. "text/xml" alone promises no more than ASCII: many servers would read "MÃ¼ller" for
 * "Müller".
 */
function inAscii(xml: string): string {
  return xml.replace(/[^\t\n\r -~]/gu, (character) => `&#${character.codePointAt(0)};`);
}

/** Calls one of the org's own web services, whose methods take one argument. */
export class WSSoapRequest extends SoapRequest {
  override _getUrl(): string {
    return new RPRuntimeMode().getApexSoapUrl(this._options.endPoint ?? "");
  }

  protected override _service(): SoapService {
    return soapService("soap-class", { class: this._options.endPoint ?? "" });
  }

  protected override _argument(data: string): string {
    return `<request>${data}</request>`;
  }
}

interface Refusal {
  Envelope?: { Body?: { Fault?: { faultstring?: string } } };
}

/** Whether this is the complete answer of a SOAP service, rather than a hotel's log-in page or an answer that broke off. */
export function isSoapAnswer(answer: unknown): boolean {
  return /<\/(\w+:)?Envelope\s*>\s*$/.test(String(answer));
}

/** The reason why a web service has refused a request, in its own words; undefined if the answer isn't a refusal. */
export function soapFaultOf(answer: unknown): string | undefined {
  if (typeof answer !== "string" || !answer.trimStart().startsWith("<")) return undefined;
  try {
    const { Envelope } = KLOR.xmlToJson(KLOR.stringToXML(answer)!) as Refusal;
    return Envelope?.Body?.Fault?.faultstring;
  } catch {
    return undefined;
  }
}

const impl = KLOR.Package("com.tarvonel.client.sal.impl");
impl.Class("SoapRequest", SoapRequest);
impl.Class("WSSoapRequest", WSSoapRequest);
