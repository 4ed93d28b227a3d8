/** What the address asks for. */
export const parameters = new URLSearchParams(location.search)
