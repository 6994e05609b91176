/** A remote inspector, which is available only in developers' configurations. The container lets the page load its script. */
import { escapeMarkup, KLOR } from "#lib/utils";

const parameter = (name: string) => String(KLOR.getClient().getApplicationParameter(name) ?? "");

export function hasDebugger(): boolean {
  return parameter("klor-weinre-url") !== "";
}

export async function enableDebugger(): Promise<void> {
  const [address, session] = [parameter("klor-weinre-url"), parameter("klor-weinre-session")];
  const script = document.createElement("script");
  script.src = `${address}/target/target-script-min.js#${session}`;
  const isLoaded = new Promise((answer) => {
    script.onload = () => answer(true);
    script.onerror = () => answer(false);
  });
  document.head.append(script);
  const text = (await isLoaded)
    ? `Debugger is loading. Load the Weinre console on your desktop.  ${address}/client/#${session}`
    : "The debugger could not be loaded.";
  KLOR.Msg.alert({ text: escapeMarkup(text) });
}
