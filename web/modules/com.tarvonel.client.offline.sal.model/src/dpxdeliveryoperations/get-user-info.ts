import { KLOR } from "#lib/utils";
import { GetUserInfo } from "../dpxconsoleoperations/session.ts";

// pages ask who is signed in as the console does
KLOR.Package("com.tarvonel.client.offline.sal.model.dpxdelivery.operations").Class("GetUserInfo", GetUserInfo);
