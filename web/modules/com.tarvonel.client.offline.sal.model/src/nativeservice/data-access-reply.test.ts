import { expect, it } from "vitest";
import { readDataAccessReply } from "./data-access-reply.ts";

it.each([
  ["values with colons", "1", '[["Name:Hall : 7","Opens:08:00"]]', [{ Name: "Hall : 7", Opens: "08:00" }]],
  ["an output that breaks off", "1", '[["Id:a1","Name:A"],["Id:a2","Name:B', [{ Id: "a1", Name: "A" }, { Id: "a2" }]],
  ["a failure", "0", '[["Id:a1"]]', []],
  ["no output", "1", "", []],
])("reads %s", (_, code, output, records) => {
  const reply = JSON.stringify([`Response Code : ${code}`, `Output : ${output}`]);
  expect(readDataAccessReply(reply)).toEqual(records);
});
