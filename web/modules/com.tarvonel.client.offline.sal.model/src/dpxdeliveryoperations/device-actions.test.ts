import { expect, it } from "vitest";
import "#lib/framework";
import { KLOR } from "#lib/utils";
import { ShareAttachments } from "../dpxdeliveryoperations.ts";
import { AbstractClient, type Command } from "../nativeservice.ts";

it.each([
  ["Android", "SHARE", "files"],
  ["ios", "SHARE", "files"],
  ["windows", "EMAIL", "attachmentFiles"],
  [undefined, "EMAIL", "attachmentFiles"],
])("shares files on %s by %s, and answers again when the device is done", (platform, type, member) => {
  const sent: Command[] = [];
  const client = class extends AbstractClient {
    static override execute = (command: Command) => void sent.push(command);
  };
  KLOR.Package("com.tarvonel.client.nativeservice").Class("Client", client);
  // Without a platform, the parameter itself is undefined, so the last case covers a client that
  // has no device info.
  KLOR.getClient().addApplicationParameter("device-info", platform && { "device-platform": platform });
  const answers: unknown[] = [];
  const responder = { result: (answer: unknown) => void answers.push(answer), fault() {} };
  new ShareAttachments().performAsync({ attachments: ["/plan.pdf"] }, responder);
  const [command] = sent;
  expect([command?.type, command?.parameters?.[member], answers]).toEqual([type, ["/plan.pdf"], [true]]);
  // The device reports a failure here, yet the second answer is true as well: it means that the
  // device is done, not that anything was shared.
  command!.callback!.handler.call(command!.callback!.context, { success: false, data: "Nobody wanted it" });
  expect(answers).toEqual([true, true]);
});
