import { KLOR, setDistantRequestClass } from "#lib/utils";
import { Facade } from "./facade.ts";
import type { HttpAnswer } from "./http-request.ts";
import type { ServiceRequestError } from "./service-response.ts";

/** Only plain "application/json" is converted on the way; with this type, texts are sent and returned as they are. */
const JSON_TEXT = "application/json; charset=UTF-8";

const REASONS: Record<number, string> = {
  400: "Bad Request",
  401: "Unauthorized",
  403: "Forbidden",
  404: "Not Found",
  405: "Method Not Allowed",
  500: "Internal Server Error",
  503: "Service Unavailable",
};

/**
 * A request to the org or another server, for scripts that expect the interface of the web view's own requests. Like all
 * others, it goes through the container.
 */
class DistantRequest {
  status = 0;
  responseText = "";
  timeout = 0;
  onload?: () => void;
  onerror?: () => void;
  ontimeout?: () => void;
  #method = "";
  #address = "";
  readonly #headers = new Headers();
  #received = new Headers();

  open(method: string, address: string): void {
    [this.#method, this.#address] = [method, address];
  }

  setRequestHeader(name: string, value: string): void {
    this.#headers.set(name, value);
  }

  /** The container passes on the number only. */
  get statusText(): string {
    return REASONS[this.status] ?? "";
  }

  getResponseHeader(name: string): string | null {
    return this.#received.get(name);
  }

  send(data?: unknown): void {
    if (data && typeof data !== "string") throw new TypeError("Only texts can be sent to other servers");
    const type = this.#headers.get("Content-Type") ?? "application/json";
    this.#headers.delete("Content-Type");
    // the org's token, which nobody else may see. The container adds the latest one
    if (/^OAuth (?!.*\boauth_)/i.test(this.#headers.get("Authorization") ?? "")) this.#headers.delete("Authorization");
    const headers = {
      ...Object.fromEntries(this.#headers),
      "Content-Type": type === "application/json" ? JSON_TEXT : type,
    };
    Facade.createHTTPRequest()
      .execute<string>({ uri: this.#address, method: this.#method, headers, data })
      .done((answer) => this.#take(answer))
      .fail(({ response }: ServiceRequestError) => this.#takeRefusal(response.data));
    if (this.timeout > 0) setTimeout(() => this.ontimeout?.(), this.timeout); // only the first outcome counts
  }

  #take({ status, data, headers }: HttpAnswer<string>): void {
    [this.status, this.responseText, this.#received] = [status, data, new Headers(headers)];
    this.onload?.();
  }

  /** `reason` holds the org's own answer, or is a text that says why there is none. */
  #takeRefusal(reason: unknown): void {
    const refusal = KLOR.toObject<{ StatusCode?: number; ResponseBody?: string } | undefined>(reason);
    if (refusal?.StatusCode) this.#take({ status: refusal.StatusCode, data: refusal.ResponseBody ?? "", headers: {} });
    else this.onerror?.();
  }
}

setDistantRequestClass(DistantRequest);
