import { BaseObject } from "#lib/api";
import { KLOR } from "#lib/utils";
import { evaluate, loadExpressionIntoCache } from "./expressions/evaluate.ts";

/** Evaluates configured expressions, which decide what a record qualifies for. */
export class Expressions extends BaseObject {
  static readonly loadExpressionIntoCache = loadExpressionIntoCache;
  static readonly evaluate = evaluate;
}

KLOR.Package("com.tarvonel.client.offline.sal.model.utils").Class("Expressions", Expressions);
