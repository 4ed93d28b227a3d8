/** The parameters of the page's URL. */
export const parameters = new URLSearchParams(location.search)
