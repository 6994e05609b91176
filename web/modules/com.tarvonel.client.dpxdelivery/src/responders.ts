/** Passes the answers about transaction pages on to the screens and engines of other modules. */
import { KLOR } from "#lib/utils";
import { tellCaller } from "#modules/com.tarvonel.client.mvc/src/api";

/** The page stays blocked until it is told, so it is told of a failure, too. */
class AddRecordsResponder extends tellCaller("onAddRecordsComplete") {
  /**
   * A failure goes the same way as an answer, only with no records, so the page can't tell it from
   * an empty answer.
   */
  override fault(): void {
    this.result([]);
  }
}

class QuickSaveTargetRecordResponder extends tellCaller("onQuickSaveTargetRecordComplete") {
  override fault(error: unknown): void {
    this.result({ error });
  }
}

class SaveTargetRecordResponder extends tellCaller("onSaveTargetRecordComplete") {
  /**
   * Gives the parent one object made of the answer, the first two values of `more`, and the
   * answer's own error lifted to the top. After a failure, `fault` comes through here with `{
   * error }`, so the same error stands both in `error` and in `data.error`.
   */
  override result(data?: { error?: unknown }): unknown {
    const [actionType, additionalInfo] = this.more;
    return this.parent["onSaveTargetRecordComplete"]!({ data, actionType, additionalInfo, error: data?.error });
  }

  override fault(error: unknown): void {
    this.result({ error });
  }
}

class DescribeObjectResponder extends tellCaller("onDescribeObjectComplete") {
  /**
   * The base class gets a small object as its parent, whose method puts the object name before the
   * describe and the parameters after it. The page's method is looked up on `parent` only when the
   * answer comes, and is called with `parent` as its `this`.
   */
  constructor(objectName: string, parent: DescribeObjectResponder["parent"], parameters?: unknown) {
    super({
      onDescribeObjectComplete: (describe) => parent["onDescribeObjectComplete"]!(objectName, describe, parameters),
    });
  }
}

const responders = KLOR.Package("com.tarvonel.client.dpxdelivery.responders");
responders.Class("AddRecordsResponder", AddRecordsResponder);
responders.Class("DeleteAttachmentsResponder", tellCaller("onDeleteAttachmentsSuccess"));
responders.Class("DeleteRecordsResponder", tellCaller("onDeleteRecordsComplete"));
responders.Class("DescribeObjectResponder", DescribeObjectResponder);
responders.Class("GetBubbleDataResponder", tellCaller("onGetBubbleDataComplete"));
responders.Class("GetDetailMappedInfoResponder", tellCaller("onGetDetailMappedInfoComplete"));
responders.Class("GetLookupConfigResponder", tellCaller("onGetLookupConfigComplete", "onGetLookupConfigError"));
responders.Class("GetPageDataResponder", tellCaller("onGetPageDataCompleted"));
responders.Class("GetUserInfoResponder", tellCaller("onGetUserInfoCompleted"));
// One method is named for both places here, while the lookup config and the file selection have a
// second method for errors.
responders.Class("InvokeEventsResponder", tellCaller("onInvokeEventsComplete", "onInvokeEventsComplete"));
responders.Class("QuickSaveTargetRecordResponder", QuickSaveTargetRecordResponder);
responders.Class("ReloadPageDataAndNavigateResponder", tellCaller("onReloadPageDataAndNavigateCompleted"));
responders.Class("SaveTargetRecordResponder", SaveTargetRecordResponder);
responders.Class("SelectFileToUploadResponder", tellCaller("onFileSelectedForUpload", "onFileSelectedForUploadError"));
