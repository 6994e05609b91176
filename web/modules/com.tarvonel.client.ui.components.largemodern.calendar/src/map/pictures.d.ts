declare module "*.svg?inline" {
  /** The picture as an address that holds it whole. */
  const address: string;
  export default address;
}
