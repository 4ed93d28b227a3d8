/** Names what is shown in the address, so that it can be passed on. Nothing is added to the history. */
export function setUrlParameter(parameter: string, value: string | number): void {
  const url = new URL(location.href)
  url.searchParams.set(parameter, String(value))
  history.replaceState(history.state, '', url)
}
