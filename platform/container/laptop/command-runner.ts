import { explain } from "#container/files";
import { applicationCommands } from "#container/laptop/application-commands";
import { type Answer, type CommandResult, type Commands, type LaptopContext, text } from "#container/laptop/commands";
import { dataCommands } from "#container/laptop/data-commands";
import { deviceCommands } from "#container/laptop/device-commands";
import { fileCommands } from "#container/laptop/file-commands";
import { sessionCommands } from "#container/laptop/session-commands";

/** A command, or one page of a long one. */
interface CommandPage {
  Type: string;
  MethodName: string;
  RequestId: string;
  jsCallback: string;
  ParameterString: string;
  TotalPages: number;
  CurrentPage: number;
}

/** Carries out the commands that a page hands to `external.execute`, and answers each through the function it names. */
export class CommandRunner {
  readonly #commands: Commands;
  readonly #unfinished = new Map<string, CommandPage>();

  constructor(private readonly context: LaptopContext) {
    this.#commands = {
      ...dataCommands(context),
      ...fileCommands(context),
      ...sessionCommands(context),
      ...deviceCommands(context),
      ...applicationCommands(context),
    };
  }

  take(commandText: string): void {
    const command = this.#join(JSON.parse(commandText));
    if (!command) return;
    if (command.Type === "LOG") this.#note(command);
    else void this.#carryOut(command);
  }

  /** Returns the whole command once its last page has arrived. */
  #join(page: CommandPage): CommandPage | undefined {
    if (!(page.TotalPages > 1)) return page;
    const whole = this.#unfinished.get(page.RequestId);
    if (whole) whole.ParameterString += page.ParameterString;
    else this.#unfinished.set(page.RequestId, page);
    if (page.CurrentPage !== page.TotalPages) return undefined;
    this.#unfinished.delete(page.RequestId);
    return whole ?? page;
  }

  /** Logs lines of the page's own log, and ignores receipts for replies. A reply to either would only bring another receipt. */
  #note({ MethodName, ParameterString }: CommandPage): void {
    if (MethodName === "TRACE") this.context.log.write(text(JSON.parse(ParameterString).Message));
  }

  async #carryOut(command: CommandPage): Promise<void> {
    const { Type, MethodName } = command;
    try {
      const carryOut = this.#commands[`${Type}/${MethodName}`] ?? this.#commands[Type];
      if (!carryOut) throw new Error(`${Type}/${MethodName} is not available on this device`);
      const parameters = { ...JSON.parse(command.ParameterString || "{}"), method: MethodName };
      // the wrapper delays answers and failures equally, so that replies keep the order of their commands
      const answer = await (async () => carryOut(parameters))();
      if (answer !== undefined) this.#reply(command, resultOf(answer));
    } catch (error) {
      this.#reply(command, { Status: false, Result: explain(error) });
    }
  }

  #reply(command: CommandPage, { Result, ...outcome }: CommandResult): void {
    const { RequestId, Type, MethodName, jsCallback } = command;
    const reply = { RequestId, Type, MethodName, ...outcome, CurrentPage: 1, TotalPages: 1 };
    this.context.page.send({ kind: "reply", jsCallback, ...reply }, Result);
  }
}

function resultOf(answer: NonNullable<Answer>): CommandResult {
  return typeof answer === "string" ? { Status: true, Result: answer } : answer;
}
