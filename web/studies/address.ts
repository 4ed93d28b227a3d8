/** Names what is shown in the address, so that it can be passed on. Nothing is added to the history. */
export function nameInAddress(parameter: string, value: string | number): void {
  const address = new URL(location.href)
  address.searchParams.set(parameter, String(value))
  history.replaceState(history.state, '', address)
}
