/** What output documents need of the device. */
export {};
