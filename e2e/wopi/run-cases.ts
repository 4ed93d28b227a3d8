/*
 * Runs the public WOPI test cases against Tavro. The XML document becomes a tree of plain
 * elements, from which the cases are picked with their group and requests. For each request, a
 * case sends the matching WOPI operation, saves values of the response under names, and then
 * checks the response. Later requests and checks can refer to those saved values, so the order of
 * the requests matters. Failed checks are collected as text and don't stop the case.
 */
import { SaxesParser } from 'saxes'
import { WopiClient, type WopiResponse } from '../office.ts'

/**
 * Any XML element: the requests, the checks and the properties within checks all have this form.
 */
export interface Step {
  name: string
  attributes: Record<string, string>
  children: Step[]
}

interface WopiCase {
  name: string
  group: string
  requests: Step[]
}

/** Parses the public test cases of the WOPI protocol (github.com/microsoft/wopi-validator-core). */
export function readCases(document: string): WopiCase[] {
  // The first flatMap steps from the root element to the groups, the second from each group to its
  // cases. A group without test cases adds nothing.
  return parseElements(document)
    .flatMap(({ children }) => children)
    .flatMap(({ attributes, children }) =>
      findChildren(children, 'TestCases').map((testCase) => ({
        group: attributes.Name!,
        name: testCase.attributes.Name!,
        requests: findChildren(testCase.children, 'Requests'),
      })),
    )
}

/** Sends the requests of a test case one after the other. Returns a description of each unexpected response. */
export async function runCase(
  { requests }: Pick<WopiCase, 'requests'>,
  editor: WopiClient,
  place: { tavroUrl: string; resource: (id: string) => Buffer },
): Promise<string[]> {
  // Lives as long as one case, so that cases can't see each other's values.
  const variables = new Map<string, string>()
  const failures: string[] = []
  for (const [index, step] of requests.entries()) {
    // "$State:Copy" looks up the value saved as "Copy", and the request then goes to that address.
    // Without the attribute, or before the value is saved, the editor's own client is used.
    const other = variables.get(step.attributes.OverrideUrl?.replace('$State:', '') ?? '')
    const client = other ? new WopiClient(place.tavroUrl, other) : editor
    const response = await send(client, step, place.resource)
    // Saving comes before the checks, so a check can already use a value from the same response.
    // With a SourceType the value is read from a header, otherwise from the JSON body.
    for (const { attributes } of findChildren(step.children, 'SaveState'))
      variables.set(
        attributes.Name!,
        attributes.SourceType
          ? (response.headers.get(attributes.Source!) ?? '')
          : String(parseJson(response)[attributes.Source!]),
      )
    const checks = findChildren(step.children, 'Validators')
    const defaultCheck = { name: 'ResponseCodeValidator', attributes: { ExpectedCode: '200' }, children: [] }
    // Unless a check deals with the status itself, 200 is expected as well. A request with only a
    // JSON check therefore fails on a 404, while one that expects a lock conflict doesn't also
    // have to return 200.
    const allChecks = checks.some(({ name }) => ['Or', 'ResponseCodeValidator', 'LockMismatchValidator'].includes(name))
      ? checks
      : [defaultCheck, ...checks]
    for (const check of allChecks)
      if (!isPassed(check, response, variables, place.resource))
        failures.push(
          `${index + 1} ${step.name}: ${check.name} ${JSON.stringify(check.attributes)}, but ${response.status} ${response.bytes.toString('utf8').slice(0, 200)}`,
        )
  }
  return failures
}

function send(
  client: WopiClient,
  { name, attributes, children }: Step,
  resource: (id: string) => Buffer,
): Promise<WopiResponse> {
  const {
    Lock: lock = '',
    OldLock,
    NewLock = '',
    ResourceId = '',
    Name: requestedName = '',
    PutRelativeFileMode: mode,
  } = attributes
  // Replaces the access token by a made-up one if the case asks for it; undefined leaves the
  // choice to the client.
  const token = findChildren(children, 'Mutators').some((mutator) => mutator.name === 'AccessToken')
    ? 'x'.repeat(43)
    : undefined
  // A function, so that the resource is only looked up for operations that send a file. Others may
  // name none.
  const bytes = () => new Uint8Array(resource(ResourceId))
  // An empty Lock attribute still sends the header, whereas a missing attribute sends none. Cases
  // can test both.
  const headers = { ...(attributes.Lock !== undefined && { 'x-wopi-lock': lock }) }
  const operation = (override: string, more = {}) =>
    client.request({ token }, { ...headers, 'x-wopi-override': override, ...more })
  switch (name) {
    case 'CheckFileInfo':
      return client.request({ method: 'GET', token })
    case 'GetFile':
      return client.request({ method: 'GET', contents: true, token }, headers)
    case 'PutFile':
      return client.request({ contents: true, token }, { ...headers, 'x-wopi-override': 'PUT' }, bytes())
    case 'Lock':
      return operation('LOCK')
    case 'Unlock':
      return operation('UNLOCK')
    case 'RefreshLock':
      return operation('REFRESH_LOCK')
    case 'GetLock':
      return operation('GET_LOCK')
    case 'UnlockAndRelock':
      // The new lock replaces the header made from the Lock attribute, because the extra headers
      // are spread last.
      return operation('LOCK', { 'x-wopi-lock': NewLock, 'x-wopi-oldlock': OldLock })
    case 'PutRelativeFile':
      // "ExactName" sends only the relative target and "Suggested" only the suggested one. Without
      // a mode both are sent, a combination that a case can use to provoke an error.
      return client.saveAs(Buffer.from(bytes()), {
        ...(mode !== 'Suggested' && { 'x-wopi-relativetarget': requestedName }),
        ...(mode !== 'ExactName' && { 'x-wopi-suggestedtarget': requestedName }),
        ...(attributes.OverwriteRelative && { 'x-wopi-overwriterelativetarget': attributes.OverwriteRelative }),
      })
    // An unknown request ends the case with an error, so that it can't pass without having been
    // sent.
    default:
      throw new Error(`The test request ${name} is not supported`)
  }
}

function isPassed(
  check: Step,
  response: WopiResponse,
  state: Map<string, string>,
  resource: (id: string) => Buffer,
): boolean {
  const { attributes, children, name } = check
  // A value saved earlier takes precedence over one written in the case. With neither, expected
  // stays undefined, and the checks below that use it don't compare values.
  const expected = attributes.ExpectedStateKey ? state.get(attributes.ExpectedStateKey) : attributes.ExpectedValue
  switch (name) {
    case 'Or':
      return children.some((each) => isPassed(each, response, state, resource))
    case 'ResponseCodeValidator':
      return String(response.status) === attributes.ExpectedCode
    case 'LockMismatchValidator':
      return response.status === 409 && response.headers.get('x-wopi-lock') === attributes.ExpectedLock
    case 'ResponseHeaderValidator': {
      const value = response.headers.get(attributes.Header!)
      // A missing header fails even with ShouldMatch "false". With that setting, a header "A"
      // passes if "B" is expected and fails if "A" is.
      return value !== null && (expected === undefined || (value === expected) === (attributes.ShouldMatch !== 'false'))
    }
    case 'ResponseContentValidator':
      return response.bytes.equals(resource(attributes.ExpectedResourceId!))
    case 'JsonResponseContentValidator':
      return children.every((property) => hasProperty(property, parseJson(response)[property.attributes.Name!], state))
    // Checks of an unknown kind count as failed, so they appear in the report instead of being
    // skipped.
    default:
      // The JSON schemas aren't published with the test cases.
      return name === 'JsonSchemaValidator'
  }
}

function hasProperty({ name, attributes }: Step, value: unknown, state: Map<string, string>): boolean {
  const expected = attributes.ExpectedStateKey ? state.get(attributes.ExpectedStateKey) : attributes.ExpectedValue
  // A missing property is fine unless it is required, and nothing else is checked then. The value
  // null doesn't count as missing.
  if (value === undefined) return attributes.IsRequired !== 'true'
  if (name === 'StringRegexProperty')
    return new RegExp(expected!).test(String(value)) === (attributes.ShouldMatch !== 'false')
  const isUrl = name !== 'AbsoluteUrlProperty' || URL.canParse(String(value))
  const hasToken =
    attributes.MustIncludeAccessToken !== 'true' || new URL(String(value)).searchParams.has('access_token')
  // Looks at the JSON type: 12 passes, but the string "12" does not.
  const isType = name !== 'LongProperty' || Number.isInteger(value)
  const ends = String(value).endsWith(attributes.EndsWith ?? '')
  // Expected values come from XML and are always text, so the value is compared as text: true
  // matches "true", and 12 matches "12".
  return isUrl && hasToken && isType && ends && (expected === undefined || String(value) === expected)
}

function parseJson({ bytes }: WopiResponse): Record<string, unknown> {
  try {
    return JSON.parse(bytes.toString('utf8'))
  } catch {
    // A body that isn't JSON counts as one without properties, so required ones fail their check
    // instead of the whole case breaking off.
    return {}
  }
}

function findChildren(steps: Step[], name: string): Step[] {
  // Only the first element with this name counts. If there is none, the empty list lets callers
  // loop without a test.
  return steps.find((step) => step.name === name)?.children ?? []
}

function parseElements(document: string): Step[] {
  const root: Step = { name: '', attributes: {}, children: [] }
  // A stack of the elements not closed yet, outermost first. The artificial root stays at the
  // bottom, so every element has a parent.
  const open = [root]
  const parser = new SaxesParser()
  parser.on('opentag', ({ name, attributes }) => {
    // The same object goes into the parent's list and onto the stack, so children added later show
    // up in the tree.
    const step = { name, attributes, children: [] }
    open.at(-1)!.children.push(step)
    open.push(step)
  })
  parser.on('closetag', () => void open.pop())
  // Closing tells the parser that the text is complete, so a document that breaks off causes an
  // error instead of giving half a tree.
  parser.write(document).close()
  return root.children
}
