/*
 * Marks the shared shell application as narrow and types its root as the phone's container,
 * without changing what the base class returns.
 */
import { ShellApplication } from "#modules/com.tarvonel.client.dpxconsole/src/screens";
import type { DPXConsoleRootContainer } from "../api/root-container.ts";

/** The console on a phone. */
export class Application extends ShellApplication {
  override readonly isNarrow = true;

  override getRoot<Root = DPXConsoleRootContainer>(): Root | undefined {
    return super.getRoot<Root>();
  }
}
