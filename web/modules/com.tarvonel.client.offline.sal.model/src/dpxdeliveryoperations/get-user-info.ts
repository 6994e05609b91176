import { KLOR } from "#lib/utils";
import { GetUserInfo } from "../dpxconsoleoperations/session.ts";

// pages use the console's operation to find out who is signed in
KLOR.Package("com.tarvonel.client.offline.sal.model.dpxdelivery.operations").Class("GetUserInfo", GetUserInfo);
