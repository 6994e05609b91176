/** A command of the explorer, and the application's answer to it. */
export interface Request {
  RequestId: string;
  Type: string;
  MethodName: string;
  /** The global function that takes the answer. */
  jsCallback: string;
}

export interface Reply {
  Status: boolean;
  Result?: string;
}

export type ReplyHandler = (request: Request, reply: Reply) => void;

/** Passes the explorer's commands to the application in whose window it runs. */
export const GEARLENS_ZEPHRA_BRIDGE = {
  invoke(command: Request | string, handler: ReplyHandler): void {
    const application = parent as unknown as {
      external: { execute(command: Request | string, handler: ReplyHandler): void };
    };
    application.external.execute(command, handler);
  },
};
