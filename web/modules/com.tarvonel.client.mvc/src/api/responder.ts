import { AbstractResponder } from "#lib/api";
import { KLOR } from "#lib/utils";

/** Takes the answer of a request back to its screen. */
export class Responder extends AbstractResponder {}

KLOR.Package("com.tarvonel.client.mvc.api").Class("Responder", Responder);
