/*
 * Answers a page's request for an object's describe from the shared, processed describes. If that
 * fails, the failure is logged and a minimal describe takes its place.
 */
import { KLOR } from "#lib/utils";
import { type Ask, Operation } from "#modules/com.tarvonel.client.mvc/src/api";
import { logger } from "../logger.ts";
import { describeForTransactions } from "./object-describes.ts";
import type { TransactionDescribe } from "./transaction-describe.ts";

/** Describes an object. One that the device doesn't know has no fields. */
export class DescribeObject extends Operation<"DPXDELIVERY.DESCRIBE_OBJECT"> {
  protected override perform({ objectName }: Ask<"DPXDELIVERY.DESCRIBE_OBJECT">): Promise<TransactionDescribe> {
    return describeForTransactions(objectName);
  }

  protected override recover(
    _reason: unknown,
    { objectName: name }: Ask<"DPXDELIVERY.DESCRIBE_OBJECT">,
  ): TransactionDescribe {
    logger().error(`Describe Object Failed for ${name}`);
    // The object's own name serves as both labels, and the lists are empty instead of absent, so
    // that callers can loop over them without checks.
    return { name, label: name, labelPlural: name, fields: [], recordTypeInfos: [], recordTypeMapping: [] };
  }
}

KLOR.Package("com.tarvonel.client.offline.sal.model.dpxdelivery.operations").Class("DescribeObject", DescribeObject);
