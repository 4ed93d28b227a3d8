/** Whether passwords may be typed here: over https, or on the user's own machine. */
export function isSecurePage(): boolean {
  return location.protocol === 'https:' || ['localhost', '127.0.0.1', '[::1]'].includes(location.hostname)
}

export function urlParameter(name: string): string | null {
  return new URLSearchParams(location.search).get(name)
}

/** Takes a parameter out of the address once it is used, so that a reload does not use it again. */
export function removeUrlParameter(name: string): void {
  const address = new URL(location.href)
  if (!address.searchParams.has(name)) return
  address.searchParams.delete(name)
  history.replaceState(history.state, '', address)
}

/** The address of a file or folder that lies beside the page, wherever that is served. */
export function pageRelativeUrl(path: string): URL {
  return new URL(path, new URL('.', location.href))
}
