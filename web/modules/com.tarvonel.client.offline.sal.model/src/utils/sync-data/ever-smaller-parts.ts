/**
 * The org's own code may stumble over a request: then the org has taken nothing of it. One record may be to blame, or that there are
 * so many: they go in ever smaller parts. A single one goes once more before it is blamed: somebody else may just have been saving
 * it, or the org has had it all along and only its answer got lost.
 *
 * `send` answers with the org's reason where it has taken nothing. Whatever it throws ends the sending.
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
