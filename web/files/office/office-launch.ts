import type { OfficeLaunch } from '../../../shared/files/office.ts'

const TOKEN = /^[\w-]{43}$/

/**
 * Returns the launch data if it leads to a configured editor. Otherwise throws, since everybody who gets the token can
 * change the document.
 */
export function checkLaunch(launch: OfficeLaunch, action: OfficeLaunch['action'], origins: string[]): OfficeLaunch {
  const url = URL.parse(launch.url)
  const isEditor = url?.protocol === 'https:' && !url.username && !url.password && origins.includes(url.origin)
  const { accessToken, accessTokenExpires: expires } = launch
  const isValidToken = TOKEN.test(accessToken) && Number.isSafeInteger(expires) && expires > Date.now()
  if (isEditor && isValidToken && launch.action === action) return launch
  throw new Error('The editor returned an invalid launch. Reopen the document.')
}

/** Opens the document in an iframe. The token is sent in a form, so that it never appears in a URL. */
export function sendLaunch({ url, accessToken, accessTokenExpires }: OfficeLaunch, frameName: string): void {
  const form = document.createElement('form')
  Object.assign(form, { method: 'POST', action: url, target: frameName, hidden: true })
  for (const [name, value] of Object.entries({ access_token: accessToken, access_token_ttl: accessTokenExpires })) {
    const field = document.createElement('input')
    Object.assign(field, { type: 'hidden', name, value })
    form.append(field)
  }
  document.body.append(form)
  try {
    form.submit()
  } finally {
    form.remove()
  }
}
