/*
 * Plays the part of a document editor for the tests. A wrapped `fetch` answers the discovery
 * request, so Tavro learns of an editor that doesn't exist as a server. Launching a document
 * returns the editor's address and a token, from which a client for that document is built. Its
 * requests keep the path and query of the public address but go to the local server.
 */
import type { FileItem, FilePage } from '../shared/files/files.ts'
import type { OfficeLaunch } from '../shared/files/office.ts'
import type { Client } from './tavro.ts'

const EDITOR = 'https://office.test'
/** The public address of documents. Tests send these requests to the local server instead. */
const DOCUMENTS = 'https://tavro.test/wopi/files/'
const EXTENSIONS = ['odt', 'docx', 'wopitest', 'wopitestx']

/**
 * The discovery address starts with `EDITOR`, which is how the wrapped `fetch` recognizes it.
 */
export const officeSettings = { discoveryUrl: `${EDITOR}/hosting/discovery`, publicBaseUrl: DOCUMENTS }

/** Returns a `fetch` that answers discovery requests to the editor. All other requests are sent. */
export function withOfficeDiscovery(fetcher: typeof fetch = fetch): typeof fetch {
  // Each of the four extensions gets a view and an edit action, eight in total. The entities
  // decode to `<ui=UI_LLCC&>`, the WOPI notation for an optional parameter.
  const actions = EXTENSIONS.flatMap((extension) =>
    ['view', 'edit'].map(
      (name) => `<action name="${name}" ext="${extension}" urlsrc="${EDITOR}/open?&lt;ui=UI_LLCC&amp;&gt;"/>`,
    ),
  )
  const discovery = `<wopi-discovery><net-zone name="external-https"><app name="Writer">${actions.join('')}</app></net-zone></wopi-discovery>`
  // Creates a new response for each request, since a body can be read only once.
  return (input, init) =>
    String(input).startsWith(EDITOR) ? Promise.resolve(new Response(discovery)) : fetcher(input, init)
}

export interface WopiResponse {
  status: number
  headers: Headers
  bytes: Buffer
}

/** A WOPI client, as used by document editors, for one open document. */
export class WopiClient {
  readonly #url: string
  /**
   * The public address of the document, including its token as `access_token`.
   */
  readonly #address: URL

  constructor(tavroUrl: string, address: string) {
    this.#url = tavroUrl
    this.#address = new URL(address)
  }

  /**
   * The editor's address contains the document's address as `WOPISrc`. The token comes separately
   * and is added here, as a real editor does.
   */
  static of(tavroUrl: string, { url, accessToken }: Pick<OfficeLaunch, 'url' | 'accessToken'>): WopiClient {
    const address = new URL(new URL(url).searchParams.get('WOPISrc')!)
    address.searchParams.set('access_token', accessToken)
    return new WopiClient(tavroUrl, address.href)
  }

  async request(
    { method = 'POST', contents = false, token }: { method?: string; contents?: boolean; token?: string },
    headers: Record<string, string> = {},
    body?: Uint8Array<ArrayBuffer>,
  ): Promise<WopiResponse> {
    const url = this.address(contents ? '/contents' : '')
    // `address` returns a new URL, so another token affects this request only.
    if (token) url.searchParams.set('access_token', token)
    const response = await fetch(url, { method, headers: { connection: 'close', ...headers }, body })
    // Reads the whole body. A test that needs an unfinished download must call `fetch` with
    // `address` itself.
    return { status: response.status, headers: response.headers, bytes: Buffer.from(await response.arrayBuffer()) }
  }

  get token(): string {
    return this.#address.searchParams.get('access_token')!
  }

  /**
   * For example, `/contents` gives `/wopi/files/ID/contents?access_token=T` on the local server.
   */
  address(part = ''): URL {
    return new URL(this.#address.pathname + part + this.#address.search, this.#url)
  }

  async info<Info = Record<string, unknown>>(): Promise<Info> {
    return JSON.parse((await this.request({ method: 'GET' })).bytes.toString())
  }

  get(): Promise<WopiResponse> {
    return this.request({ method: 'GET', contents: true })
  }

  /**
   * Without a lock the header is omitted, whereas an empty string is sent as an empty header.
   */
  put(content: string | Buffer, lock?: string): Promise<WopiResponse> {
    const headers = { 'x-wopi-override': 'PUT', ...(lock !== undefined && { 'x-wopi-lock': lock }) }
    return this.request({ contents: true }, headers, new Uint8Array(Buffer.from(content)))
  }

  /**
   * With `old`, a LOCK request replaces that lock by the new one in a single step.
   */
  lock(operation: string, lock = '', old?: string): Promise<WopiResponse> {
    const headers = { 'x-wopi-override': operation, 'x-wopi-lock': lock }
    return this.request({}, old === undefined ? headers : { ...headers, 'x-wopi-oldlock': old })
  }

  saveAs(content: string | Buffer, headers: Record<string, string>): Promise<WopiResponse> {
    const allHeaders = { 'x-wopi-override': 'PUT_RELATIVE', ...headers }
    return this.request({}, allHeaders, new Uint8Array(Buffer.from(content)))
  }
}

/** Returns a file's entry in its folder. */
export async function findFile(client: Client, accountId: string, name: string, parentId = ''): Promise<FileItem> {
  // The result is undefined, despite its type, if the returned page has no such name.
  const { body } = await client.get<FilePage>('api/files', { accountId, parentId })
  return body.items.find((item) => item.name === name)!
}

/** Opens a document in the editor, as the page does. */
export async function openInEditor(
  client: Client,
  accountId: string,
  { id, revision }: FileItem,
  action: 'view' | 'edit' = 'edit',
): Promise<WopiClient> {
  const reply = await client.post<OfficeLaunch>('api/office-launch', { accountId, id, revision, action })
  // The message includes the response, so tests can check for its error code.
  if (reply.status !== 200) throw new Error(`Opening the editor returned ${reply.status} ${JSON.stringify(reply.body)}`)
  return WopiClient.of(client.url, reply.body)
}
