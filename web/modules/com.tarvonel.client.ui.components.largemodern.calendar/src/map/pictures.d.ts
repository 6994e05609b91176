declare module "*.svg?inline" {
  /** The whole picture as a data URL. */
  const address: string;
  export default address;
}
