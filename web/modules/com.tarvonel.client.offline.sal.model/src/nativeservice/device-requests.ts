import { declareRequests, plainRequest, type RequestsOf } from "./plain-request.ts";

/** Requests for the device's own abilities: to find its position, scan, call, send messages, or open a map or a page. */
const deviceRequests = {
  /** `data` is the JSON text of {location {lat, lng}, accuracy}. */
  LocationTrackingRequest: plainRequest<undefined, { data: string }>("LOCATION_TRACKING"),
  ScanRequest: plainRequest<undefined, { data: { text: string; cancelled: boolean } }>("SCAN"),
  BrowserRequest: plainRequest<{ link: string }>("BROWSER", { link: "" }),
  TELRequest: plainRequest<{ phone: string }>("TEL", { phone: "" }),
  SMSRequest: plainRequest<{ phone?: string; message?: string }>("SMS", { phone: "", message: "" }),
  EmailRequest: plainRequest<{ address?: string; subject?: string; message?: string; attachmentFiles?: string[] }>(
    "EMAIL",
    { address: "", subject: "", message: "", attachmentFiles: [] },
  ),
  ShareRequest: plainRequest<{ files: string[] }>("SHARE", { files: [] }),
  GEORequest: plainRequest<Partial<Place>>("GEO", {
    street: "",
    city: "",
    state: "",
    country: "",
    zipcode: "",
    latitude: "0",
    longitude: "0",
  }),
  /** Keeps the device from locking itself. */
  DisableAutoLock: plainRequest("DISABLEAUTOLOCK"),
  EnableAutoLock: plainRequest("ENABLEAUTOLOCK"),
};

export interface DeviceRequests extends RequestsOf<typeof deviceRequests> {}

interface Place {
  street: string;
  city: string;
  state: string;
  country: string;
  zipcode: string;
  latitude: string;
  longitude: string;
}

declareRequests(deviceRequests);
