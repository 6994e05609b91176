import { BaseObject } from "#lib/api";
import { KLOR } from "#lib/utils";

/** Knows where the CRM server's services are. The addresses are paths: whoever sends a request completes them. */
export class RPRuntimeMode extends BaseObject {
  init(): void {}

  getSoapUrl(path: string, apiVersion: string): string {
    return `${this._base()}/services/Soap/api/${apiVersion}/${path}`;
  }

  getApexSoapUrl(className: string): string {
    return `${this._base()}/services/Soap/class/${className}/`;
  }

  /** A resource of the REST data API; the version is written "v24.0". */
  getUrl(resource: string, apiVersion: string): string {
    return `${this._base()}/services/data/${apiVersion}/${resource}`;
  }

  protected _base(): string {
    return "";
  }
}

/** For pages that the CRM server itself serves. */
export class VFRuntimeMode extends RPRuntimeMode {}

/** For pages from elsewhere, which have to name the server. */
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

/** Holds the way to the server that the page's configuration chooses. */
export class SAL extends BaseObject {
  static initialized = false;
  static rtMode?: RPRuntimeMode;

  /** Tries once; a page without a valid choice stays without one. */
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
