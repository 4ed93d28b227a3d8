import type { OfficeLaunch } from '../../../shared/files/office.ts'

const TOKEN = /^[\w-]{43}$/

/** The launch, when it leads to the editor that was asked for: whoever gets its token can change the document. */
export function checkedLaunch(launch: OfficeLaunch, action: OfficeLaunch['action'], origins: string[]): OfficeLaunch {
  const url = URL.parse(launch.url)
  const isEditor = url?.protocol === 'https:' && !url.username && !url.password && origins.includes(url.origin)
  const { accessToken, accessTokenExpires: expires } = launch
  const isOpen = TOKEN.test(accessToken) && Number.isSafeInteger(expires) && expires > Date.now()
  if (isEditor && isOpen && launch.action === action) return launch
  throw new Error('The editor returned an invalid launch. Reopen the document.')
}

/** Hands the document to the editor in a frame. The token travels in a form, never in an address. */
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
