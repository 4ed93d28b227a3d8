/*
 * Checks the drafts and warnings that buildReplyDraft makes from a message and the user's senders.
 * Most cases start from one base message, sent by Mara to the user, and change only the parts they
 * are about through reply and addressed. Cases that depend on the sent folder or on the senders'
 * names build their own options. The message and options are partial objects behind casts, so a
 * field that is left out reads as undefined without a type error.
 */
import { expect, test } from 'vitest'
import type { SenderIdentity, WritingOptions } from '../../shared/mail/mail.ts'
import type { MailMessage } from '../api/message.ts'
import type { ReplyMode } from '../workspace/workspace-commands.ts'
import { buildReplyDraft } from './reply-draft.ts'

/**
 * Each sender has its own automatic Bcc address, so the bcc of a draft also shows which sender was
 * chosen.
 */
const identity = (id: string, email: string): SenderIdentity => ({
  id,
  email,
  name: '',
  replyTo: [],
  bcc: [{ email: `archive-${id}@tavro.test` }],
  textSignature: '',
  htmlSignature: '',
})
const senders = [identity('all', '*@team.test'), identity('me', 'Me@tavro.test')]

/**
 * There is no html here, so the quoted text is the two body parts joined by an empty line.
 */
const message = {
  mailboxIds: {},
  from: 'Mara',
  email: 'mara@far.test',
  subject: 'Budget',
  day: '1 May 2030',
  time: '09:15',
  body: ['Hello', 'there'],
  files: [],
  hasAttachment: false,
  forwardAttachments: [],
  inlineImages: [],
  messageIds: ['own@far.test'],
  references: [],
  inReplyTo: [],
  addresses: { from: ['mara@far.test'], to: ['me@tavro.test'], cc: [], bcc: [], replyTo: [] },
} as Partial<MailMessage> as MailMessage

function reply(mode: ReplyMode, parts: Partial<MailMessage> = {}, identities = senders) {
  return buildReplyDraft({ mode, message: { ...message, ...parts } }, { identities } as WritingOptions)
}

/**
 * Replaces whole lists and keeps the others: a case that gives only cc still comes from Mara and
 * goes to the user.
 */
const addressed = (addresses: Partial<MailMessage['addresses']>) => ({
  addresses: { ...message.addresses, ...addresses },
})

test('a reply quotes the message and is addressed to its sender', () => {
  // The body becomes "Hello\n\nthere", and each line break is followed by "> ", which gives the
  // empty line its own mark. toEqual passes over undefined properties, so an absent
  // suggestedSender needs no entry here.
  expect(reply('reply')).toEqual({
    draft: {
      attachments: [],
      identityId: 'me',
      replyTo: '',
      bcc: 'archive-me@tavro.test',
      to: 'mara@far.test',
      cc: '',
      subject: 'Re: Budget',
      body: '\n\nOn 1 May 2030 at 09:15, Mara <mara@far.test> wrote:\n> Hello\n> \n> there',
      inReplyTo: ['own@far.test'],
      references: ['own@far.test'],
    },
    warning: '',
  })
  // Without text, the quote is a single mark with nothing behind it.
  expect(reply('reply', { body: [] }).draft.body).toMatch(/wrote:\n> $/)
  // The marks keep the day beside the month, and the name beside the address.
  const arabic = reply('reply', { day: '1 يناير 2027', time: '9:15 م', from: 'هدى' }).draft.body
  // Day and time are wrapped separately, each between a right-to-left and a left-to-right mark.
  // The name gets none.
  expect(arabic).toContain('On \u200f1 يناير 2027\u200e at \u200f9:15 م\u200e, هدى <mara@far.test> wrote:')
})

test.each([
  ['a sent message', 'Me', 'sent', 'ann@far.test', 'ann@far.test'],
  ["an exported message with the user's name", 'Me Myself', 'weddings', 'ann@far.test', 'ann@far.test'],
  ["the user's own note from work", 'Me Myself', 'inbox', 'me@tavro.test', 'me@old.test'],
])('a reply to %s from an earlier address is addressed to those who expect it', (_, from, folder, to, expected) => {
  const sent = { ...message, from, ...addressed({ from: ['me@old.test'], to: [to] }), mailboxIds: { [folder]: true } }
  const identities = senders.map((sender) => ({ ...sender, name: 'Me Myself' }))
  const options = { identities, sentMailbox: { id: 'sent' } } as WritingOptions
  expect(buildReplyDraft({ mode: 'reply', message: sent }, options).draft.to).toBe(expected)
})

// Both messages come from the user's address and differ in folder and Reply-To. For the sent one,
// the reply goes to its recipient instead of the office address; for the web form, it goes to the
// Reply-To address of the visitor.
test.each([
  ["the user's sent message", 'sent', 'office@tavro.test', 'bo@far.test'],
  ["a message from the user's web form", 'inbox', 'ann@far.test', 'ann@far.test'],
])('a reply to %s is addressed to the other person', (_, folder, replyTo, expected) => {
  const people = addressed({ from: ['me@tavro.test'], to: ['bo@far.test'], replyTo: [replyTo] })
  const own = { ...message, ...people, mailboxIds: { [folder]: true } }
  // The senders have the name of the writer in both rows, so the name can't tell them apart.
  const identities = senders.map((sender) => ({ ...sender, name: message.from }))
  const options = { identities, sentMailbox: { id: 'sent' } } as WritingOptions
  expect(buildReplyDraft({ mode: 'reply', message: own }, options).draft.to).toBe(expected)
})

test('a reply to a list message from somebody with the same name is addressed to that person', () => {
  // The name matches the senders, as in the exported message above, but wasDelivered is set here.
  // The reply therefore goes to the writer and not to the list.
  const namesake = {
    ...message,
    ...addressed({ from: ['bo@far.test'], to: ['all@far.test'] }),
    wasDelivered: true as const,
  }
  const options = { identities: senders.map((sender) => ({ ...sender, name: message.from })) } as WritingOptions
  expect(buildReplyDraft({ mode: 'reply', message: namesake }, options).draft.to).toBe('bo@far.test')
})

test('a copy of a draft from another program has all of its text, recipients and files', () => {
  // The draft takes over this inReplyTo, not the message's own id as a reply does, because the
  // copy continues the same answer.
  const files = { forwardAttachments: [{ name: 'plan.pdf' }] as never, inReplyTo: ['ask@far.test'] }
  const people = addressed({
    from: ['me@tavro.test'],
    to: ['ann@far.test'],
    cc: ['me@tavro.test'],
    bcc: ['ben@far.test'],
  })
  // Unlike a reply to all, a copy keeps the user's own address in Cc. The original Bcc comes
  // before the automatic one, and neither subject nor body gets an introduction.
  expect(reply('copy', { ...people, ...files }).draft).toEqual({
    attachments: files.forwardAttachments,
    identityId: 'me',
    replyTo: '',
    to: 'ann@far.test',
    cc: 'me@tavro.test',
    bcc: 'ben@far.test, archive-me@tavro.test',
    subject: 'Budget',
    body: 'Hello\n\nthere',
    inReplyTo: ['ask@far.test'],
    references: [],
  })
})

test.each([
  ['reply', { from: ['me@tavro.test'], to: ['ann@far.test'] }, { to: 'ann@far.test', cc: '', identityId: 'me' }],
  ['reply', { from: ['me@tavro.test'] }, { to: 'me@tavro.test', cc: '', identityId: 'me' }],
  ['reply', { replyTo: ['me@tavro.test'] }, { to: 'mara@far.test' }],
  ['reply-all', { from: ['me@tavro.test'], cc: ['ann@far.test'] }, { to: '', cc: 'ann@far.test' }],
  [
    'reply-all',
    { from: ['me@tavro.test'], to: ['me@tavro.test'], bcc: ['ann@far.test', 'ben@far.test', 'archive-me@tavro.test'] },
    { to: '', cc: '', bcc: 'ann@far.test, ben@far.test, archive-me@tavro.test' },
  ],
  [
    'reply-all',
    { from: ['me@tavro.test'], to: ['me@tavro.test'], bcc: ['archive-me@tavro.test'] },
    { to: 'me@tavro.test', bcc: 'archive-me@tavro.test' },
  ],
  [
    'reply-all',
    { to: ['me@tavro.test', 'ann@far.test'], cc: ['ANN@far.test', 'ben@far.test'], replyTo: ['list@far.test'] },
    { to: 'list@far.test, ann@far.test', cc: 'ben@far.test' },
  ],
  [
    'reply-all',
    { to: ['Sales@team.test', 'help@team.test'] },
    { identityId: 'all', fromEmail: 'Sales@team.test', to: 'mara@far.test, help@team.test' },
  ],
  ['forward', { cc: ['ben@far.test'] }, { to: '', cc: '', inReplyTo: [], references: [], subject: 'Fwd: Budget' }],
] as const)('%s to %j', (mode, addresses, draft) => {
  // The clone gives the code fresh, writable lists instead of those of the table. toMatchObject
  // compares only the fields that a row names.
  expect(reply(mode, addressed(structuredClone(addresses) as never)).draft).toMatchObject(draft)
})

test("a reply to all includes the user's own group, unless it is sent in its name", () => {
  // The group stands first, yet "me" is chosen when both are addressed, because personal senders
  // are tried before groups.
  const identities = [{ ...identity('team', 'team@tavro.test'), isGroup: true as const }, ...senders]
  const both = addressed({ to: ['team@tavro.test', 'me@tavro.test'] })
  const team = addressed({ to: ['team@tavro.test'], cc: ['ann@far.test'] })
  expect(reply('reply-all', both, identities).draft).toMatchObject({
    identityId: 'me',
    to: 'mara@far.test, team@tavro.test',
  })
  // No personal sender is addressed, so the second pass finds the group. Its address then counts
  // as the user's own and is left out of the recipients.
  expect(reply('reply-all', team, identities).draft).toMatchObject({ identityId: 'team', to: 'mara@far.test' })
})

test("suggests a sender for an unknown address of the user's domain", () => {
  const alias = addressed({ to: ['ann@far.test', 'shop@tavro.test'] })
  expect(reply('reply', alias).suggestedSender).toBe('shop@tavro.test')
  expect(reply('forward', alias).suggestedSender).toBeUndefined()
  // A known sender among the recipients explains why the message arrived, so nothing is suggested.
  expect(reply('reply', addressed({ to: ['shop@tavro.test'], cc: ['me@tavro.test'] })).suggestedSender).toBeUndefined()
  expect(reply('reply', addressed({ from: ['me@tavro.test'], to: ['ben@tavro.test'] })).suggestedSender).toBeUndefined()
  // The writer's address is removed from the recipients regardless of case, which leaves none to
  // suggest.
  const toBcc = addressed({ from: ['ben@tavro.test'], to: ['Ben@tavro.test'] })
  expect(reply('reply', toBcc).suggestedSender).toBeUndefined()
})

// A known prefix isn't repeated, whatever its case and even with a space before the colon, while
// "Aw:" is not taken for one. A line break becomes a space, so the rest stays within the subject.
// The prefix counts toward the length: 4 characters and 994 of the original make 998.
test.each([
  ['reply', 'RE: Budget', 'RE: Budget'],
  ['reply', 'Aw: Budget', 'Re: Aw: Budget'],
  ['reply', 'RE\u00a0: Budget', 'RE\u00a0: Budget'],
  ['forward', 'Re: Budget', 'Fwd: Re: Budget'],
  ['forward', ' fw: Budget', ' fw: Budget'],
  ['reply', 'Budget\r\nBcc: ben@far.test', 'Re: Budget Bcc: ben@far.test'],
  ['reply', 'x'.repeat(1000), `Re: ${'x'.repeat(994)}`],
] as const)('%s to the subject %.20s', (mode, subject, expected) => {
  expect(reply(mode, { subject }).draft.subject).toBe(expected)
})

test('quotes an HTML message as text with the addresses of its links', () => {
  // The address of a link follows its text, unless the two are the same. The script and the mailto
  // address leave no trace in the quote.
  const html = `<p>See <a href="https://a.test">here</a> or <a href="https://b.test/">https://b.test/</a></p>
<script>x</script><a href="mailto:m@far.test">mail</a>`
  expect(reply('reply', { body: [], html }).draft.body).toContain(
    '> See here (https://a.test) or https://b.test/\n> mail',
  )
})

// The choice follows the sets of different words. The Chinese text has 14 different characters
// against 7 words in the notice, so the HTML wins; counted by spaces, it would lose. The longer
// notice has 11 words against 4, but mentions HTML. The image case has 8 against 4 without that
// mention, so the plain text stays. In the last row 4 of 5 words are shared, which is no real
// difference.
test.each([
  ['is blank', ' \n\u00a0', '<div>The pond\n  is frozen.</div>', 'The pond is frozen.'],
  [
    'only mentions the HTML part',
    'Please use an HTML compatible email viewer!',
    '<p>池塘已经结冰了，我们周六去滑冰吧。</p>',
    '池塘已经结冰了，我们周六去滑冰吧。',
  ],
  [
    'is a longer notice',
    'To view the message, please use an HTML compatible email viewer!',
    '<p>Your code is 4711.</p>',
    'Your code is 4711.',
  ],
  [
    'contains what the HTML part shows as an image',
    'The pond is frozen. We skate on Saturday.',
    '<img src="cid:a"><p>Open in the browser</p>',
    'The pond is frozen. We skate on Saturday.',
  ],
  [
    'does not show what is crossed out',
    'The seller is not liable for 3 days.',
    '<p>The seller is <del>not</del> liable<span style="text-decoration: line-through red"> for 3 days</span>.</p>',
    'The seller is ~~not~~ liable ~~for 3 days~~.',
  ],
  ['is the same', 'The pond is *frozen*.', '<p>The pond is <b>frozen</b>.</p><p>Ann</p>', 'The pond is *frozen*.'],
])('replies and forwards contain the whole text if the plain text %s', (_, plain, html, text) => {
  // The end of the pattern matters: it fails if the other version of the text is added behind the
  // expected one.
  expect(reply('reply', { body: [plain], html }).draft.body).toMatch(new RegExp(`wrote:\n> ${RegExp.escape(text)}$`))
  expect(reply('forward', { body: [plain], html }).draft.body).toMatch(new RegExp(`\n${RegExp.escape(text)}$`))
})

test('an empty paragraph of a formatted message is quoted as one empty line', () => {
  // The line with the non-breaking space is emptied first; only then do the three empty lines
  // collapse into one. Both parts have the same words, so the plain text is used.
  const formatted = { body: ['Hi Ben,\n\n\u00a0\n\nsee you'], html: '<p>Hi Ben,</p><p>&nbsp;</p><p>see you</p>' }
  expect(reply('reply', formatted).draft.body).toMatch(/> Hi Ben,\n> \n> see you$/)
})

test('a timetable from Outlook keeps its columns beside merged cells', () => {
  // Workshop continues into the second row. The HTML text has two tabs before Money there, while
  // the plain text has one, which would put Money below Workshop. All words of the plain text are
  // shared, so the HTML text may replace it.
  const html = '<table><tr><td>10:00<td rowspan=2>Workshop<td>Law<tr><td>11:00<td>Money</table>'
  const { draft } = reply('forward', { body: ['10:00\t Workshop\t Law\t \n11:00\t Money\t '], html })
  expect(draft.body).toContain('\n10:00\tWorkshop\tLaw\n11:00\t\tMoney')
})

test('the plain text is quoted if only the logo of a signature is a merged cell', () => {
  // This table has a merged cell too, but it begins the row, so no text stands before a gap and
  // the plain text is kept.
  const html = '<p>Hi<p>See you<table><tr><td rowspan=2><img alt="Pond"><td>Mara<tr><td>Pond Ltd.</table>'
  const { draft } = reply('reply', { body: ['Hi\n\nSee you\n\nMara\nPond Ltd.'], html })
  expect(draft.body).toMatch(/> Hi\n> \n> See you\n> \n> Mara\n> Pond Ltd\.$/)
})

test('a forward includes the files, or says that they are missing', () => {
  const file = { sourceId: 'm', partId: '2', blobId: 'b', name: 'a.pdf', type: 'application/pdf', size: 5 }
  const whole = reply('forward', { hasAttachment: true, forwardAttachments: [file] })
  expect(whole).toMatchObject({ draft: { attachments: [file] }, warning: '' })
  // The original follows its header directly, and there is no Cc line because that list is empty.
  expect(whole.draft.body).toBe(
    `\n\n---------- Forwarded message ----------\nFrom: Mara <mara@far.test>\nDate: 1 May 2030 09:15
Subject: Budget\nTo: me@tavro.test\nHello\n\nthere`,
  )
  // Each emoji takes 4 bytes in UTF-8, so the text has 120,004 and is just over the limit of
  // 120,000. The line about missing files is appended before the cut and lost with it; the warning
  // still reports both problems.
  const { draft, warning } = reply('forward', { hasAttachment: true, body: ['😀'.repeat(30_001)] })
  expect(warning).toBe(
    'Attachments could not be loaded for this forward. Reopen the original message before forwarding. The quoted original is shortened.',
  )
  // The last emoji before the notice must be whole.
  expect(draft.body).toMatch(/😀\n\[Original message shortened\. Open the original for the full text\.\]$/u)
})

test('a long conversation is forwarded to its end, but only its beginning is quoted in a reply', () => {
  // 6000 lines of 15 characters and the 14 of the question make 90,014: less than the 120,000
  // bytes of a forward, but more than the 40,000 characters of a reply.
  const body = [`${'> Older answer\n'.repeat(6000)}First question`]
  expect(reply('forward', { body })).toMatchObject({
    draft: { body: expect.stringMatching(/First question$/) },
    warning: '',
  })
  expect(reply('reply', { body }).warning).toBe('The quoted original is shortened.')
})

test('a forward leaves out surplus pictures of the text, but never attached files', () => {
  const file = (partId: string) => ({ sourceId: 'm', partId, blobId: partId, name: partId, type: 'image/png', size: 5 })
  const logos = Array.from({ length: 104 }, (_, index) => `logo${index}`)
  // 105 files are 5 too many. Only those listed as inline images may go, so the last five logos
  // are dropped and the photo keeps its place at the end.
  const { draft, warning } = reply('forward', {
    hasAttachment: true,
    forwardAttachments: [...logos, 'photo'].map(file),
    inlineImages: logos.map((partId) => ({ partId, cid: partId })),
  })
  expect(draft.attachments).toEqual([...logos.slice(0, 99), 'photo'].map(file))
  expect(warning).toBe('Some pictures of the original text are left out, because a message can have 100 files.')
})

test('quotes within the HTML of other mail programs are still marked as quotes', () => {
  // Blockquotes marked with type="cite" or the gmail_quote class get a mark per level, also within
  // a list item, where the inner one is indented. The last blockquote has neither, so its poem
  // stays ordinary text.
  const html = `<p>Yes.</p><div>Ann wrote:</div>
<blockquote type="cite"><p>When?<br><br>And where?</p><ul><li>Here<blockquote class="gmail_quote"><pre>far
out</pre></blockquote></li></ul></blockquote><blockquote>Poem</blockquote>`
  expect(reply('forward', { body: [], html }).draft.body).toMatch(
    /\nYes\.\nAnn wrote:\n> When\?\n>\n> And where\?\n> - Here\n> {3}> far\n> {3}> out\n\nPoem$/,
  )
})

test('a reply in a long thread keeps the latest references', () => {
  // With the message's own id there are more than 100 entries. The own id has to survive the cut,
  // and in last place, since it is the message being answered.
  const references = ['no id', ...Array.from({ length: 150 }, (_, index) => `${index}@far.test`)]
  const { draft } = reply('reply', { references })
  expect(draft.references).toHaveLength(100)
  expect(draft.references?.at(-1)).toBe('own@far.test')
})
