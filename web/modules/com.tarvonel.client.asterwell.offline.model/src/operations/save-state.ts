/*
 * Keeps the state of the screen as JSON in a single kind of row of `Configuration`.
 */
import { KLOR } from "#lib/utils";
import { type Ask, Operation } from "#modules/com.tarvonel.client.mvc/src/api";
import { runAsOne } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/query";
import { insertIfNotUpdated, update } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/statements";

type Name = "ASTERWELL.SAVE_STATE";

/** Remembers how the technician left the screen, for the next start. */
export class SaveState extends Operation<Name> {
  protected override async perform({ state }: Ask<Name>): Promise<undefined> {
    const row = { Type: "state", Value: JSON.stringify(state) };
    // The order matters: the insert applies only if the update has found no row. The first save
    // thus creates the row and later ones replace its value.
    await runAsOne([
      update<string>("Configuration", row, { Type: "state" }),
      insertIfNotUpdated<string>("Configuration", row),
    ]);
    return undefined;
  }

  /**
   * A failure is answered just like a success.
   */
  protected override recover(): undefined {}
}

KLOR.Package("com.tarvonel.client.asterwell.offline.model.operations").Class("SaveState", SaveState);
