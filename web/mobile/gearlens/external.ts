import { GEARLENS_ZEPHRA_BRIDGE, type Reply, type Request } from "./grv-zephra-bridge.ts";

/** What the application does for the explorer in its window, besides SQL. All other services of the device are refused. */
const SERVED = ["MISC/BROWSER", "MISC/SCAN"];

/** Acts as the container for an explorer that runs in the application's window on a phone or tablet. */
export const external = {
  takesObjects: true as const,

  /** An office's own code passes the command as text. */
  execute(command: Request | string): void {
    const request: Request = typeof command === "string" ? JSON.parse(command) : command;
    const { Type, MethodName } = request;
    if (Type === "LOG") return;
    if (Type === "SQL" || SERVED.includes(`${Type}/${MethodName}`)) GEARLENS_ZEPHRA_BRIDGE.invoke(command, respond);
    else respond(request, { Status: false, Result: `${Type}/${MethodName} is not available in this window` });
  },
};

/** The answer always comes after the call has returned. */
function respond({ RequestId, Type, MethodName, jsCallback }: Request, reply: Reply): void {
  const callback = (globalThis as unknown as Record<string, ((reply: object) => void) | undefined>)[jsCallback];
  setTimeout(() => callback?.({ ...reply, RequestId, Type, MethodName, CurrentPage: 1, TotalPages: 1 }));
}
