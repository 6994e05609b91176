/*
 * Describes the stored connection and user as two tables whose life is "never", so even an initial
 * sync leaves the sign-in intact.
 */
import { integer, key, table, text } from "./table.ts";

/**
 * Unlike `automatic`, it lacks `auto`, so it isn't marked as numbered by the database.
 */
const rowNumber = { ...integer, primary: true } as const;

/** Who is signed in, and where. Emptied by signing out. */
export const signInTables = {
  kloro_Connection: table("never", {
    Connection_Id: rowNumber,
    Login_Url: key,
    Instance_Url: text,
    Refresh_Token: text,
    Access_Token: text,
    User_Info_Url: text,
    Env_Default: text,
    Env_Tag: text,
  }),

  kloro_User: table("never", {
    User_Id: rowNumber,
    User_Name: text,
    Language: text,
    Is_Sync_On_Login: integer,
    Timezone: text,
    Locale: text,
    SFUserId: text,
  }),
};
