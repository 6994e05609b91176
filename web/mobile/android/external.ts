import { asText, type ReplyContent, reply } from "#container/page/replies";
import { reasonOf } from "./bridge.ts";
import type { Credentials } from "./credentials.ts";
import { credentials, setCredentials } from "./credentials.ts";
import { DBAL } from "./database.ts";
import { checkConnectivity, type DeviceReply, locate, miscellaneous } from "./device-commands.ts";
import { FILEIO, type FileParameters, type Reply } from "./file.ts";
import { executeHTTP } from "./http-commands.ts";

interface Command {
  Type: string;
  MethodName: string;
  RequestId: string;
  jsCallback: string;
  Parameters: object;
}

/** A command that arrives as text, or one part of a long one. */
interface Page extends Omit<Command, "Parameters"> {
  ParameterString: string;
  TotalPages: number;
  CurrentPage: number;
}

/** The explorer receives its answers through this function, not through the global one that the command names. */
type Handler = (command: Command, reply: Partial<DeviceReply>) => void;

type Answered = Partial<DeviceReply> & ReplyContent;

interface SqlParameters {
  SQL?: string;
  SQLArray?: string[];
  RollBack?: boolean;
  WritesBefore?: number;
}

const FILE_METHODS: Record<string, (command: { operationData: FileParameters }) => Promise<Reply>> = {
  READTEXTFILE: FILEIO.readTextFile,
  WRITETEXTFILE: FILEIO.writeTextFile,
  WRITE: FILEIO.writeTextFile,
  WRITELINE: FILEIO.writeLine,
  COPYFILE: FILEIO.copyFile,
  DELETEFILE: FILEIO.deleteFile,
  OPENFILE: FILEIO.openFile,
  FILEINFO: FILEIO.fileInfo,
  BROWSEANDCOPYFILE: FILEIO.browseAndCopyFile,
  LISTFILES: FILEIO.listFiles,
};

/** The types of commands that only laptops carry out. */
const REFUSED = [
  "GENERATEREPORT",
  "SIGNATURECAPTURE",
  "EXTERNALAPP",
  "SETMESSAGEHANDLER",
  "APPLICATIONFOCUS",
  "ENCRYPT_OR_DECRYPT",
  "APP_RESTART",
  "SYSTEM_UTILITY",
];

const unfinished = new Map<string, string>();

/** On a phone, the page itself acts as the container: it carries out the application's commands on the device. */
export const external = {
  execute,
  takesObjects: true,
  setOauthCredentials: (given: Partial<Credentials>) => setCredentials(given),
  getOauthCredentials: (): Credentials => credentials(),
};

/** Throws at once if the text isn't a command. The answer always comes after this call has returned. */
function execute(given: string | Command, handler?: Handler): void {
  const command = typeof given === "string" ? join(JSON.parse(given) as Page) : given;
  // the application confirms every answer with a "LOG", so answering that would never end
  if (!command || command.Type === "LOG") return;
  const { Type, MethodName } = command;
  const explorer = Type === "SQL" || ["SCAN", "BROWSER"].includes(MethodName) ? handler : undefined;
  const work = carryOut(command);
  if (!work) {
    console.warn(`EXTERNAL ${Type}/${MethodName}: REQUEST TYPE NOT SUPPORTED!`);
    return;
  }
  const refuse = (reason: unknown): DeviceReply => ({ Status: false, Result: reasonOf(reason) });
  const handOver = (answer: Answered | undefined) => {
    if (!answer) return;
    const { RequestId, jsCallback } = command;
    if (explorer) explorer(command, asText(answer));
    else reply(jsCallback, { ...answer, RequestId, Type, MethodName, CurrentPage: 1, TotalPages: 1 });
  };
  void work.catch(refuse).then(handOver).catch(reportError);
}

/** Collects the parts of a long command. Returns the whole command with its last part, and undefined before. */
function join({ ParameterString, TotalPages, CurrentPage, ...command }: Page): Command | undefined {
  const { RequestId } = command;
  const text = (CurrentPage > 1 ? unfinished.get(RequestId) : "") + (ParameterString || "");
  if (CurrentPage < TotalPages) {
    unfinished.set(RequestId, text);
    return undefined;
  }
  unfinished.delete(RequestId);
  return { ...command, Parameters: JSON.parse(text || "{}") as object };
}

/** Returns undefined for an unknown type, which then gets no answer. */
function carryOut({ Type, MethodName, Parameters }: Command): Promise<Answered | undefined> | undefined {
  const refuse = async (remark?: string): Promise<Reply> => {
    if (remark) console.warn(remark + MethodName);
    return { Status: false, Result: `${Type}/${MethodName} is not available on this device` };
  };
  switch (Type) {
    case "SQL":
      return runSql(Parameters);
    case "HTTP":
      return executeHTTP(MethodName, Parameters);
    case "CHECKCONNECTIVITY":
      return checkConnectivity(Parameters);
    case "LOCATION_TRACKING":
      return locate();
    case "SIGNOUT":
      return miscellaneous["SIGNOUT"]!({});
    case "DATAACCESSAPI":
      return Promise.resolve({}); // callers take an empty answer to mean that there is no second application
    case "MISC":
      return miscellaneous[MethodName]?.(Parameters) ?? refuse("Not Supported: ");
    case "FILEIO":
      return FILE_METHODS[MethodName]?.({ operationData: Parameters }) ?? refuse("IO ERROR MISSING MethodName: ");
    default:
      return REFUSED.includes(Type) ? refuse() : undefined;
  }
}

async function runSql({ SQL, SQLArray, RollBack, WritesBefore }: SqlParameters): Promise<Answered> {
  try {
    const query = { query: SQL, queryArray: SQLArray, doRollBack: RollBack, writesBefore: WritesBefore };
    const result = await DBAL.query(query);
    return { Status: true, ...(result.records ? { Records: result.records } : { Result: result.text }) };
  } catch (error) {
    return { Status: false, Result: (error as Error).message || "Unknown database error." };
  }
}
