/** Documents and conversations about a product. */
export {};
