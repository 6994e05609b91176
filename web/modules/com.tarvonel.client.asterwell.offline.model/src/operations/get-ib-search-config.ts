import { KLOR } from "#lib/utils";
import { type Answer, Operation } from "#modules/com.tarvonel.client.mvc/src/api";
import { readConfiguration } from "../configuration/stored-configuration.ts";

type Name = "ASTERWELL.GET_IBSEARCHCONFIG";

/** Reads the settings of the machine search. Undefined if the office never made any. */
export class GetIBSearchConfig extends Operation<Name> {
  protected override async perform(): Promise<Answer<Name>> {
    return (await readConfiguration("user")).search;
  }

  protected override recover(): Answer<Name> {
    return undefined;
  }
}

KLOR.Package("com.tarvonel.client.asterwell.offline.model.operations").Class("GetIBSearchConfig", GetIBSearchConfig);
