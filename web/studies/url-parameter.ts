/** Stores the current selection in the URL, so that it can be shared. Doesn't add a history entry. */
export function setUrlParameter(parameter: string, value: string | number): void {
  const url = new URL(location.href)
  url.searchParams.set(parameter, String(value))
  history.replaceState(history.state, '', url)
}
