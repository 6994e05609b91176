/**
 * The org's own code may fail on a request, and then the org accepts nothing of it. The cause may be a single record, or
 * simply the number of records, so they are sent in ever smaller parts. A single record is sent once more before it is
 * blamed: somebody else may just have been saving it, or the org had it all along, and only its answer got lost.
 *
 * Ids of records that the device wants are sent in the same way, since the org may lack the memory for so long an answer.
 *
 * `send` returns the org's reason if it has accepted nothing. If it throws an error, the sending ends.
 */
export async function sendInEverSmallerParts<Sent>(
  records: readonly Sent[],
  send: (part: readonly Sent[]) => PromiseLike<string | undefined>,
  blame: (record: Sent, reason: string) => PromiseLike<unknown>,
): Promise<void> {
  const reason = await send(records);
  if (reason === undefined) return;
  const half = records.length >> 1;
  if (half > 0) {
    await sendInEverSmallerParts(records.slice(0, half), send, blame);
    return sendInEverSmallerParts(records.slice(half), send, blame);
  }
  const again = await send(records);
  if (again !== undefined) await blame(records[0]!, again);
}
