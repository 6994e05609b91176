import { BaseObject } from "#lib/api";
import { KLOR } from "#lib/utils";

/** A SOAP service of an org: its address, and the namespace of its calls. */
export interface SoapService {
  address: string;
  namespace: string;
}

const USUAL_SERVICES = {
  /** The org's own API. */
  "soap-api": { address: "/services/Soap/api/{{version}}/", namespace: "" },
  /** The office's web services, one for each class. */
  "soap-class": { address: "/services/Soap/class/{{class}}/", namespace: "" },
};

/** The service that is configured under that name, or else the usual one. */
export function soapService(name: keyof typeof USUAL_SERVICES, values: Record<string, string>): SoapService {
  const configured = KLOR.getClient().getApplicationParameter<Partial<SoapService>>(name);
  const { address, namespace } = { ...USUAL_SERVICES[name], ...configured };
  return { address: KLOR.string.substitute(address, values), namespace: KLOR.string.substitute(namespace, values) };
}

/** Knows the addresses of the CRM server's services. They are paths, which the code that sends a request completes. */
export class RPRuntimeMode extends BaseObject {
  init(): void {}

  getSoapUrl(path: string, apiVersion: string): string {
    return this._base() + soapService("soap-api", { version: apiVersion }).address + path;
  }

  getApexSoapUrl(className: string): string {
    return this._base() + soapService("soap-class", { class: className }).address;
  }

  /** A resource of the REST data API. The version is "v24.0", or "24.0" as in the configuration. */
  getUrl(resource: string, apiVersion: string): string {
    return `${this._base()}/services/data/v${apiVersion.replace(/^v/, "")}/${resource}`;
  }

  protected _base(): string {
    return "";
  }
}

/** For pages that the CRM server itself serves. */
export class VFRuntimeMode extends RPRuntimeMode {}

/** For pages from another server, which have to give the CRM server's address. */
export class SARuntimeMode extends RPRuntimeMode {
  protected override _base(): string {
    return KLOR.getClient().getApplicationParameter<string>("instance-url") ?? "";
  }
}

const MODES: Record<string, typeof RPRuntimeMode> = {
  VISUAL_FORCE: VFRuntimeMode,
  STAND_ALONE: SARuntimeMode,
  REMOTE_PROXY: RPRuntimeMode,
};

/** Holds the type of connection to the server that the page's configuration chooses. */
export class SAL extends BaseObject {
  static initialized = false;
  static rtMode?: RPRuntimeMode;

  /** Tries only once. A page without a valid choice has no connection. */
  static init(): void {
    if (SAL.initialized) return;
    SAL.initialized = true;
    const Mode = MODES[KLOR.getClient().getApplicationParameter<string>("sal-service-runtime-mode") ?? ""];
    if (!Mode) throw new Error("Please specify a runtime mode!");
    const mode = new Mode();
    mode.init();
    SAL.rtMode = mode;
  }
}

const impl = KLOR.Package("com.tarvonel.client.sal.impl");
impl.Class("RPRuntimeMode", RPRuntimeMode);
impl.Class("VFRuntimeMode", VFRuntimeMode);
impl.Class("SARuntimeMode", SARuntimeMode);
impl.Class("SAL", SAL);
