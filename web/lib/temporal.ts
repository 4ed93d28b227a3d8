/** Resolves once `Temporal` can be used: browsers that lack it fetch a stand-in. */
export async function loadTemporal(): Promise<void> {
  if (!('Temporal' in globalThis)) await import('temporal-polyfill/global')
}
