/** Resolves once `Temporal` can be used. Browsers without it load a polyfill. */
export async function loadTemporal(): Promise<void> {
  if (!('Temporal' in globalThis)) await import('temporal-polyfill/global')
}
