/** Whether it is safe to enter a password here: over https, or on the user's own computer. */
export function isSecurePage(): boolean {
  return location.protocol === 'https:' || ['localhost', '127.0.0.1', '[::1]'].includes(location.hostname)
}

export function urlParameter(name: string): string | null {
  return new URLSearchParams(location.search).get(name)
}

/** Removes a parameter from the page's URL once it has been used, so that reloading the page doesn't use it again. */
export function removeUrlParameter(name: string): void {
  const address = new URL(location.href)
  if (!address.searchParams.has(name)) return
  address.searchParams.delete(name)
  history.replaceState(history.state, '', address)
}

/** Resolves a path relative to the page, which can be served under any path. */
export function pageRelativeUrl(path: string): URL {
  return new URL(path, new URL('.', location.href))
}
