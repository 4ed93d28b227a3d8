/*
 * Renders the setup page in a real browser and replaces `fetch`, so that each test decides how the
 * desktop app answers. The responses are used up in the order of the requests: first the settings,
 * then the attempts to configure a choice. The last test calls `nextPage` directly, without a
 * page.
 */
import { afterEach, expect, test, vi } from 'vitest'
import { page } from 'vitest/browser'
import { render } from 'vitest-browser-react'
import { nextPage, SetupPage } from './SetupPage.tsx'

/**
 * The empty address without `started` means that nothing is set up yet, so there is no link back
 * to the app. The entry with the numeric id checks that malformed providers are left out.
 */
const settings = {
  address: '',
  servers: [{ label: 'mail.test', address: 'https://mail.test/jmap' }],
  providers: [
    { id: 'gmail', label: 'Gmail', featured: true },
    { id: 'zoho', label: 'Zoho Mail', featured: false },
    { id: 'zoho-pro', label: 'Zoho Mail (paid organization)', featured: false },
    { id: 7, label: 'Broken', featured: true },
    { id: 'bridge', label: 'Proton Mail', featured: true },
  ],
  rememberAvailable: false,
}

afterEach(() => vi.unstubAllGlobals())

/** The desktop app's responses, in this order. */
function mockResponses(...responses: [status: number, body: object][]) {
  // Each request takes the next response. A request beyond the list fails, because there is
  // nothing left to destructure.
  const fetchMock = vi.fn<typeof fetch>(async () => {
    const [status, body] = responses.shift()!
    return Response.json(body, { status })
  })
  vi.stubGlobal('fetch', fetchMock)
  return fetchMock
}

test('loads the providers, and shows why a choice was rejected until another one is made', async () => {
  // One response each for the failed load, the retry and the rejected choice.
  const fetchMock = mockResponses([500, {}], [200, settings], [400, { message: 'Not this one.' }])
  await render(<SetupPage />)
  const ownServer = page.getByRole('radio', { name: /My own mail server/ })
  await expect.element(page.getByRole('button', { name: 'Retry settings' })).toBeVisible()
  await expect.element(ownServer).toBeDisabled()
  await page.getByRole('button', { name: 'Retry settings' }).click()
  await expect.element(page.getByText('sign-ins last for this session only.')).toBeVisible()
  expect(page.getByText('Back to Tavro').query()).toBeNull()
  expect(page.getByText('Broken').query()).toBeNull()
  // Entries that differ only in parentheses are listed once.
  await page.getByRole('radio', { name: 'More providers Zoho Mail', exact: true }).click()
  // The list starts with `zoho`, so the body checked below proves that the selected entry is sent
  // and not the first one.
  await page.getByRole('combobox').selectOptions('zoho-pro')
  await page.getByRole('button', { name: 'Continue to sign in' }).click()
  await expect.element(page.getByRole('alert')).toHaveTextContent('Not this one.')
  expect(fetchMock.mock.lastCall![1]!.body).toBe('{"provider":"zoho-pro"}')
  await page.getByRole('radio', { name: /Proton Mail/ }).click()
  expect(page.getByRole('alert').query()).toBeNull()
  await expect.element(page.getByText('which must be running on this computer')).toBeVisible()
  // A configured server switches back to the own server and fills in its address, but doesn't
  // submit it.
  await page.getByRole('button', { name: /mail\.test/ }).click()
  await expect.element(page.getByLabelText('Mail server address')).toHaveValue('https://mail.test/jmap')
})

test('accepts an address without a scheme, and rejects an email address', async () => {
  // There is no response for the email address, since it has to be rejected before a request is
  // made.
  const fetchMock = mockResponses([200, settings], [400, {}])
  await render(<SetupPage />)
  await page.getByLabelText('Mail server address').fill('mira@example.com')
  await page.getByRole('button', { name: 'Continue to sign in' }).click()
  await expect.element(page.getByRole('alert')).toHaveTextContent('not your email address')
  await page.getByLabelText('Mail server address').fill('mail.example.com')
  await page.getByRole('button', { name: 'Continue to sign in' }).click()
  // The click can return before the request is made, so the check is repeated until the body
  // matches.
  await vi.waitFor(() => expect(fetchMock.mock.lastCall![1]!.body).toBe('{"address":"https://mail.example.com"}'))
})

// A relative address with a plain query is kept. Another host, a query with `:` or `/` in it and a
// missing value all lead to the sign-in page.
test.each([
  ['/?connect=1&provider=bridge', '/?connect=1&provider=bridge'],
  ['https://elsewhere.example/?connect=1', '/?connect=1'],
  ['//elsewhere.example/?a', '/?connect=1'],
  ['/?next=https://elsewhere.example', '/?connect=1'],
  [undefined, '/?connect=1'],
])('after the choice, %s opens %s', (next, address) => {
  expect(nextPage(next)).toBe(address)
})
