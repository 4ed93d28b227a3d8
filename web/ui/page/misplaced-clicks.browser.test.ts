/*
 * Plays double clicks, taps and choices from browser popups on small pages, and checks which
 * clicks reach the handlers of the page. ignoreMisplacedClicks() listens on the window in the
 * capture phase, so it judges a synthetic event before the button, dialog or row gets it. It
 * compares a press with the last click: less than 900 ms and less than 20 px apart, both are a
 * slow double click. Whether the press is then ignored depends on what has changed on the page in
 * between. Because the tests share one window, the remembered click outlives the test that made
 * it.
 */
import { expect, test, vi } from 'vitest'
import { attachFrameNavigation } from '../../safe-html/frame-navigation.ts'
import { ignoreMisplacedClicks } from './misplaced-clicks.ts'

// Installed once for the whole file, as its listeners stay on the window. The tests run within
// milliseconds of each other, so many use x positions of their own to keep the last click of one
// test from pairing with the first click of the next.
ignoreMisplacedClicks()

/**
 * `detail` is the click count of the browser: 1 twice in a row is a slow double click, 2 is one
 * that the browser has recognized itself. The coordinates needn't match the real position of the
 * target, because the event is dispatched on it directly.
 */
const click = (target: Element, clientX: number, detail = 1, clientY = 0) => {
  // The order matters: "mousedown" decides whether the pair is ignored, and "click" applies that
  // decision and resets it. Without `cancelable`, preventDefault() would have no effect, and an
  // ignored click would still toggle a checkbox.
  for (const type of ['mousedown', 'click'])
    target.dispatchEvent(new MouseEvent(type, { bubbles: true, cancelable: true, detail, clientX, clientY }))
}

test('the second click of a slow double click does not hit the dialog that the first one has opened', () => {
  document.body.innerHTML = '<button>Reply</button><dialog><button>Send</button></dialog>'
  const [reply, send] = document.querySelectorAll('button')
  const sent = vi.fn()
  reply!.onclick = () => document.querySelector('dialog')!.showModal()
  send!.onclick = sent
  click(reply!, 100)
  // Only 4 px away, and "Send" is in a dialog while "Reply" was in none, so the layer has changed.
  click(send!, 104)
  expect(sent).not.toHaveBeenCalled()
  // After a canceled "pointerdown" event, there is no "mousedown".
  send!.dispatchEvent(new MouseEvent('click', { bubbles: true, detail: 1, clientX: 160 }))
  // The ignored click has reset the decision, so a click that comes without its own press is not
  // swallowed as well.
  expect(sent).toHaveBeenCalledTimes(1)
  click(send!, 160)
  expect(sent).toHaveBeenCalledTimes(2)
  // The backdrop of a dialog that has become smaller would close it.
  const dialog = document.querySelector('dialog')!
  dialog.onclick = ({ target }) => target === dialog && dialog.close()
  // The target is in the same dialog as "Send", so a comparison of dialogs finds no difference. It
  // is ignored because the element is the dialog itself and wasn't the one clicked before.
  click(dialog, 162)
  expect(dialog.open).toBe(true)
})

test('a slow double click opens a menu, and chooses from it without a click on what is below', () => {
  document.body.innerHTML = '<button>More</button>'
  const more = document.querySelector('button')!
  const menu = document.createElement('div')
  menu.className = 'popover'
  more.onclick = () => (menu.isConnected ? menu.remove() : document.body.append(menu))
  menu.onclick = () => menu.remove()
  click(more, 300)
  // The open menu is recorded before the handler of the button runs, so the first click has stored
  // none. Now there is one, and this press would remove it again.
  click(more, 302)
  expect(menu.isConnected).toBe(true)
  click(menu, 340)
  // The click at 340 has stored the menu as open, and its handler has removed it since. The press
  // 1 px further is ignored, or it would open the menu again.
  click(more, 341)
  expect(menu.isConnected).toBe(false)
})

test('a tap beside a menu closes the menu, but does not hit what is below', () => {
  document.body.innerHTML = '<div class="popover"></div><button>Trash</button>'
  const trash = document.querySelector('button')!
  const moved = vi.fn()
  trash.onclick = moved
  const tap = (clientX: number) => {
    // A touch remembers the open menu here, before the page reacts. If that menu is gone by the
    // time of "mousedown", the tap has closed it and does nothing else.
    trash.dispatchEvent(new PointerEvent('pointerdown', { bubbles: true, pointerType: 'touch' }))
    document.querySelector('.popover')?.remove()
    click(trash, clientX)
  }
  tap(2300)
  expect(moved).not.toHaveBeenCalled()
  // No menu is open at this touch, so nothing is remembered that could have closed. The tap is
  // also 40 px from the first one, too far for a double click.
  tap(2340)
  expect(moved).toHaveBeenCalledOnce()
})

test('quick people archive one message after the other by its context menu', () => {
  const archive = vi.fn()
  for (let count = 1; count <= 2; count++) {
    // Makes the code forget the last click. Otherwise the second round, at the same x, would find
    // another menu than the one stored in the first round, and "Archive" would be ignored.
    document.body.dispatchEvent(new MouseEvent('contextmenu', { bubbles: true }))
    document.body.innerHTML = '<div role="menu"><button role="menuitem">Archive</button></div>'
    const entry = document.querySelector('button')!
    entry.onclick = archive
    click(entry, 380)
    expect(archive).toHaveBeenCalledTimes(count)
  }
})

// The last two columns are the event that reports the choice, and the pointer event that
// afterwards tells where the mouse is.
test.each([
  ['a folder in a dropdown list', '<select><option>Travel</option></select>', 'input', 'pointermove'],
  ['a day, without moving the mouse,', '<input type="date">', 'input', 'pointerdown'],
  ['"Open" in the file dialog', '<input type="file">', 'input', 'pointermove'],
  ['"Cancel" in the file dialog', '<input type="file">', 'cancel', 'pointermove'],
])('a slow double click on %s does not close the dialog below it', (_, html, type, pointerEvent) => {
  document.body.innerHTML = `<dialog open>${html}</dialog>`
  const dialog = document.querySelector('dialog')!
  const field = dialog.firstElementChild!
  const press = vi.fn()
  dialog.onclick = ({ target }) => target === dialog && press()
  click(field, 1800)
  // The browser doesn't report the first click, only what was chosen.
  window.dispatchEvent(new FocusEvent('blur'))
  // Accepted as a choice for the list and the date because that field was pressed last. A file
  // input counts only because the window has lost the focus since the press.
  field.dispatchEvent(new Event(type, { bubbles: true }))
  // Gives the choice its place: the last click is now at 1850, with the time of the choice. The
  // field is stored as the open menu, so that its popup counts as closed at the next press.
  dialog.dispatchEvent(new PointerEvent(pointerEvent, { bubbles: true, pointerType: 'mouse', clientX: 1850 }))
  click(dialog, 1852)
  expect(press).not.toHaveBeenCalled()
  // 38 px from the ignored press and 40 px from the place of the choice, so this is a new click on
  // the backdrop.
  click(dialog, 1890)
  expect(press).toHaveBeenCalledOnce()
})

test('a click soon after a choice counts, even if the page was busy while the mouse moved there', () => {
  document.body.innerHTML = '<dialog open><select><option>Travel</option></select><button>Save</button></dialog>'
  const [list, save] = [document.querySelector('select')!, document.querySelector('button')!]
  const press = vi.fn()
  save.onclick = press
  click(list, 1900)
  list.dispatchEvent(new Event('input', { bubbles: true }))
  const mouse = { bubbles: true, pointerType: 'mouse' }
  // The first of the merged positions counts as the place of the choice. From 1950 to 2150 it is
  // 200 px, so the click on "Save" stands alone. With the final position, the distance would be 0,
  // and the click would be ignored.
  const coalescedEvents = [1950, 2150].map((clientX) => new PointerEvent('pointermove', { ...mouse, clientX }))
  save.dispatchEvent(new PointerEvent('pointermove', { ...mouse, clientX: 2150, coalescedEvents }))
  click(save, 2150)
  expect(press).toHaveBeenCalledOnce()
})

test('a slow double click on a suggested recipient does not hit what is below', () => {
  document.body.innerHTML = '<div role="listbox"><p role="option">Ada</p></div><button>Bold</button>'
  const [list, bold] = [document.querySelector('div')!, document.querySelector('button')!]
  const press = vi.fn()
  list.onclick = () => list.remove()
  bold.onclick = press
  // The list of suggestions counts as an open menu. It is stored with this click and removed by
  // its handler, so the press on "Bold" finds another state.
  click(list.firstElementChild!, 20, 1, 600)
  click(bold, 22, 1, 600)
  expect(press).not.toHaveBeenCalled()
})

// The second button is recognized by having the same text as the first, since the labels are not
// compared. That decides the row in the dialog; outside of dialogs, any other button in place of a
// removed one is enough.
test('a slow double click on a button that makes its row disappear does not hit the next row', () => {
  const rows = [
    '<button aria-label="Unstar Ada">x</button><button aria-label="Unstar Ben">x</button>',
    '<button aria-label="Remove 1">x</button><button aria-label="Remove 2">x</button>',
    '<button aria-label="Add Ada to group">Add</button><button aria-label="Add Ben to group">Add</button>',
    '<p class="due-reminder"><button>Dismiss</button></p><p class="due-reminder"><button>Dismiss</button></p>',
    '<dialog open><button>Dismiss update</button><button>Dismiss update</button></dialog>',
  ]
  for (const [index, html] of rows.entries()) {
    // Keeps the rows 80 px apart, so that each starts a new count of presses.
    const x = index * 80 + 500
    document.body.innerHTML = html
    const [first, second] = document.querySelectorAll('button')
    for (const button of [first!, second!]) button.onclick = () => button.remove()
    click(first!, x)
    click(second!, x + 2)
    expect(second!.isConnected, html).toBe(true)
    // Somebody who continues wants to remove or add several.
    click(second!, x + 2)
    // An ignored click still counts as a press. This is the third in the same place, and a
    // replacement is only refused at the second.
    expect(second!.isConnected, html).toBe(false)
  }
})

test('a double click on "Show images" does not hide them again', () => {
  document.body.innerHTML = '<button>Show images</button>'
  const button = document.querySelector('button')!
  button.onclick = () => {
    button.textContent = button.textContent === 'Show images' ? 'Hide images' : 'Show images'
  }
  click(button, 900)
  // The text is part of the stored state of the button, and it was stored before the handler
  // changed it. The same button with another state means something new.
  click(button, 900, 2)
  expect(button.textContent).toBe('Hide images')
  // Also hits a changed button, but it is a single click by its `detail` and the third press in
  // this place, so it counts.
  click(button, 900)
  expect(button.textContent).toBe('Show images')

  document.body.innerHTML = '<details><summary>Earlier today</summary></details>'
  const details = document.querySelector('details')!
  click(details.firstElementChild!, 900)
  // Here the text stays the same, and the open state of the details is what differs.
  click(details.firstElementChild!, 900, 2)
  expect(details.open).toBe(true)
})

test('a click before and after a short word makes only that word bold', () => {
  document.body.innerHTML = '<button aria-pressed="false">Bold</button>'
  const bold = document.querySelector('button')!
  bold.onclick = () => {
    bold.ariaPressed = String(bold.ariaPressed !== 'true')
  }
  click(bold, 900)
  // A key with a name drops the last click and the last release. The next press has nothing to be
  // compared with, although it is in the same place and the button has changed.
  bold.dispatchEvent(new KeyboardEvent('keydown', { key: 'a', bubbles: true }))
  click(bold, 900)
  expect(bold.ariaPressed).toBe('false')
})

// Each pair passes for a different reason: both are folders, the next button in a dialog is no
// known replacement, or the wheel has ended the double click.
test('quick clicks in the same place open nested folders, take the steps of a dialog, and select after scrolling', () => {
  const pairs = [
    '<button class="file-row">Church</button><button class="file-row">2027</button>',
    '<dialog open><button>Create folders</button><button>Review files</button></dialog>',
    '<input type="checkbox"><input type="checkbox">',
  ]
  for (const [index, html] of pairs.entries()) {
    document.body.innerHTML = html
    const [first, second] = document.querySelectorAll<HTMLElement>('button, input')
    const press = vi.fn()
    second!.onclick = press
    click(first!, index * 100 + 1600)
    first!.remove()
    // Without the wheel event, the second checkbox would count as a replacement of the removed
    // one.
    if (second!.matches('input')) second!.dispatchEvent(new WheelEvent('wheel', { bubbles: true }))
    click(second!, index * 100 + 1602)
    expect(press, html).toHaveBeenCalledOnce()
  }
})

// The browser checks a box before its "click" event, so the state is stored as it was before,
// unchecked. A click on the label arrives before the box changes. In both cases the second press
// finds a checked box and is ignored.
test('a slow double click selects a message', () => {
  for (const [index, html] of ['<input type="checkbox">', '<label>All<input type="checkbox"></label>'].entries()) {
    document.body.innerHTML = html
    click(document.body.firstElementChild!, index * 100 + 1200)
    click(document.body.firstElementChild!, index * 100 + 1202)
    expect(document.querySelector('input')!.checked, html).toBe(true)
  }
})

test('a slow double click selects a message also if the button is held for half a second', () => {
  document.body.innerHTML = '<input type="checkbox">'
  const checkbox = document.querySelector('input')!
  for (const [index, type] of ['mousedown', 'click', 'mousedown', 'click'].entries()) {
    const event = new MouseEvent(type, { bubbles: true, cancelable: true, detail: 1, clientX: 1500 })
    // An own property hides the read-only time of the event. The presses are at 0 and 1000, the
    // releases at 500 and 1500. From the first release to the second press it is 500 ms, under the
    // limit of 900, but from press to press it would be too long.
    Object.defineProperty(event, 'timeStamp', { value: index * 500 })
    checkbox.dispatchEvent(event)
  }
  expect(checkbox.checked).toBe(true)
})

test('a slow double click on "Trash (2)" does not delete the open message, too', () => {
  document.body.innerHTML = '<button>Trash (2)</button>'
  const button = document.querySelector('button')!
  const remove = vi.fn(() => {
    button.textContent = 'Trash'
  })
  button.onclick = remove
  click(button, 860)
  click(button, 862)
  expect(remove).toHaveBeenCalledOnce()
})

// The clicked button is gone, and outside of dialogs whatever button is there now counts as its
// replacement. "Accounts" is a folder row, but "Done selecting" wasn't, so the exception for
// nested folders doesn't apply.
test.each([
  ['Move selected to Trash', '<div class="toast"><button>Undo</button></div>'],
  ['See the full agenda', '<section class="agenda-row"><button>Choir practice</button></section>'],
  ['Done selecting', '<button class="file-row">Accounts</button>'],
])('a slow double click on "%s" does not hit the button that is there now', (name, replacement) => {
  document.body.innerHTML = `<button>${name}</button>`
  const button = document.querySelector('button')!
  button.onclick = () => {
    document.body.innerHTML = replacement
  }
  const press = vi.fn()
  // Gives each name its own place: lengths of 22, 19 and 14 result in 2450, 2300 and 2050.
  const x = 1350 + name.length * 50
  click(button, x)
  const newButton = document.querySelector('button')!
  newButton.onclick = press
  click(newButton, x + 2)
  expect(press).not.toHaveBeenCalled()
})

test('a slow double click on "Review changes" does not apply them', () => {
  document.body.innerHTML =
    '<div class="run-dialog"><footer class="dialog-foot"><button>Review changes</button></footer></div>'
  const foot = document.querySelector('footer')!
  const apply = vi.fn()
  foot.querySelector('button')!.onclick = () => {
    foot.innerHTML = '<button>Delete 2 contacts</button>'
    foot.querySelector('button')!.onclick = apply
  }
  click(foot.querySelector('button')!, 950)
  click(foot.querySelector('button')!, 952)
  expect(apply).not.toHaveBeenCalled()
  // 38 px from the ignored click, so people who have read the new text and press again get what
  // they want.
  click(foot.querySelector('button')!, 990)
  expect(apply).toHaveBeenCalledOnce()
})

// The label leads to its checkbox, which is among the replacements that are refused even in a
// dialog. As the click on the label is canceled, the box stays unchecked.
test('a slow double click on a person does not give them more rights', () => {
  document.body.innerHTML = '<dialog open><button>Ben</button></dialog>'
  const dialog = document.querySelector('dialog')!
  click(dialog.firstElementChild!, 20, 1, 500)
  dialog.innerHTML = '<label>Delete items<input type="checkbox"></label>'
  click(dialog.firstElementChild!, 22, 1, 500)
  expect(dialog.querySelector('input')!.checked).toBe(false)
})

test('a slow double click on "Add date" does not also add a note', () => {
  document.body.innerHTML = '<dialog open><button>Add date</button><button>Add note</button></dialog>'
  const [addDate, addNote] = document.querySelectorAll('button')
  const press = vi.fn()
  // "Add date" remains in the page but is no longer where it was clicked. That is what makes "Add
  // note" a replacement here, because its text differs and it is an ordinary button in a dialog.
  addDate!.onclick = () => addDate!.before(addNote!)
  addNote!.onclick = press
  // Real coordinates are needed, as the code looks up which element is now at the point of the
  // first click.
  const { x, y } = addDate!.getBoundingClientRect()
  click(addDate!, x + 5, 1, y + 5)
  click(addNote!, x + 7, 1, y + 5)
  expect(press).not.toHaveBeenCalled()
})

// The question counts like a menu that has opened, so the press is ignored even though both
// buttons are in the same dialog.
test('a slow double click on "Cancel" does not discard the edits', () => {
  document.body.innerHTML = '<dialog open><button>Cancel</button></dialog>'
  const dialog = document.querySelector('dialog')!
  const discard = vi.fn()
  dialog.querySelector('button')!.onclick = () => {
    dialog.innerHTML = '<div class="confirmation"><button>Discard edits</button></div>'
    dialog.querySelector('button')!.onclick = discard
  }
  click(dialog.querySelector('button')!, 1050)
  click(dialog.querySelector('button')!, 1052)
  expect(discard).not.toHaveBeenCalled()
  click(dialog.querySelector('button')!, 1090)
  expect(discard).toHaveBeenCalledOnce()
})

test('a slow double click on "Remove from my calendar" does not open the reminders, which are there now', () => {
  document.body.innerHTML = '<dialog open><button>Remove from my calendar</button></dialog>'
  const dialog = document.querySelector('dialog')!
  const openReminders = vi.fn()
  click(dialog.firstElementChild!, 1550)
  // The pressed button is outside of the question. It is enough that a question has appeared
  // anywhere on the page since the first click.
  dialog.innerHTML = '<div class="confirmation">Remove this event?</div><button>Reminders</button>'
  dialog.querySelector('button')!.onclick = openReminders
  click(dialog.querySelector('button')!, 1552)
  expect(openReminders).not.toHaveBeenCalled()
})

test('a slow double click on "Formatting" does not hit what is there now', () => {
  document.body.innerHTML = '<dialog open class="composer"><button>Formatting</button><p></p></dialog>'
  const dialog = document.querySelector('dialog')!
  const formatting = dialog.querySelector('button')!
  formatting.onclick = () => formatting.remove()
  const press = vi.fn()
  dialog.onmousedown = press
  click(formatting, 1150)
  click(dialog.querySelector('p')!, 1152)
  // The one call is from the first press, which bubbles from the button to the dialog. The second
  // hits no control, and "Formatting" is gone from its place, so it is stopped at the window.
  expect(press).toHaveBeenCalledOnce()
})

test('a double click on an image does not remove it', () => {
  document.body.innerHTML = '<dialog open class="composer"><button hidden>Remove image</button><img></dialog>'
  const [image, button] = [document.querySelector('img')!, document.querySelector('button')!]
  image.onclick = () => {
    button.hidden = false
  }
  button.onclick = () => image.remove()
  click(image, 1400)
  click(button, 1400, 2)
  // A press without a click, as when the image is dragged. For an image, the press alone is stored
  // as the last click. Otherwise the last one would be that at 1400, and the press at 1452 would
  // be too far from it to be ignored.
  image.dispatchEvent(new MouseEvent('mousedown', { bubbles: true, clientX: 1450 }))
  click(button, 1452)
  expect(image.isConnected).toBe(true)
})

test('a slow double click on "Add job title" does not take the focus from the new field', () => {
  document.body.innerHTML = '<form><button type="button">Add job title</button></form>'
  const form = document.querySelector('form')!
  const add = form.querySelector('button')!
  add.onclick = () => {
    // The button stays visible and in the page, so only a look at the point of the first click
    // shows that it has moved away.
    add.style.marginTop = '100px'
  }
  const press = vi.fn()
  form.onmousedown = press
  click(add, 1250)
  click(form, 1252)
  expect(press).toHaveBeenCalledOnce()
})

test('a slow double click on "Show mailbox navigation" does not take the focus from the navigation', () => {
  document.body.innerHTML = '<aside></aside><main><button>Show mailbox navigation</button></main>'
  const show = document.querySelector('button')!
  show.onclick = () => {
    // An inert element is still visible, but is skipped when the browser looks up what is at a
    // point. The button therefore counts as gone from its place.
    document.querySelector('main')!.inert = true
  }
  const press = vi.fn()
  const navigation = document.querySelector('aside')!
  navigation.onmousedown = press
  const { x, y } = show.getBoundingClientRect()
  click(show, x + 5, 1, y + 5)
  click(navigation, x + 7, 1, y + 5)
  expect(press).not.toHaveBeenCalled()
})

test('a slow double click on a day of the next month does not select another day there', () => {
  document.body.innerHTML = '<button class="month-day">2 January</button>'
  const day = document.querySelector('button')!
  const select = vi.fn(() => {
    day.textContent = '30 January'
  })
  day.onclick = select
  // Changes the text of the same button, so the press at 1002 finds another state than the one
  // stored here and is ignored.
  click(day, 1000)
  click(day, 1002)
  expect(select).toHaveBeenCalledOnce()
})

test.each([
  ['computers', 'Archive', 0],
  ['phones', 'Back to inbox', 1],
])('on %s, a second click where "%s" was opens the folders %i times', (device, name, count) => {
  vi.spyOn(window, 'matchMedia').mockReturnValue({ matches: device === 'phones' } as MediaQueryList)
  document.body.innerHTML = `<p><button>${name}</button></p><button class="wb-open-nav">Folders</button>`
  const [close, folders] = document.querySelectorAll('button')
  close!.onclick = () => {
    close!.parentElement!.hidden = true
  }
  const open = vi.fn()
  folders!.onclick = open
  const x = 1100 + count * 50
  click(close!, x)
  // Reported as a real double click, so it is ignored on both devices: the first button is hidden
  // now, and the exception for phones covers only slow double clicks.
  click(folders!, x + 2, 2)
  expect(open).not.toHaveBeenCalled()
  // On computers, the last click is still that on the hidden button, so this one is ignored, too.
  // On a touch screen, the button that opens the folders is let through before the layers are
  // compared.
  click(folders!, x + 2)
  expect(open).toHaveBeenCalledTimes(count)
})

test('a slow double click opens a message over the list, but no link in it', () => {
  document.body.innerHTML = '<p>Winter sale</p><iframe hidden></iframe>'
  const [row, frame] = [document.querySelector('p')!, document.querySelector('iframe')!]
  const { body } = frame.contentDocument!
  body.innerHTML = '<a>Buy now</a>'
  const link = body.querySelector('a')!
  // Events in an iframe don't reach the listeners on the window of the page, so the frame has to
  // be connected before the link is clicked.
  attachFrameNavigation(frame, document.body, vi.fn())
  const follow = vi.fn()
  link.onclick = follow
  row.onclick = () => {
    row.hidden = true
    frame.hidden = false
  }
  const { x, y } = row.getBoundingClientRect()
  click(row, x + 20, 1, y + 5)
  // These coordinates count from the corner of the frame, which appears where the row was. They
  // are therefore close to the point of the first click.
  click(link, 20, 1, 5)
  expect(follow).not.toHaveBeenCalled()
  click(link, 90, 1, 5)
  expect(follow).toHaveBeenCalledOnce()
})

// In the first case, the press stays in the row but misses the checkbox that was clicked. In the
// other two, it is outside of the clicked row.
test.each([
  ['on a checkbox', 'opens the message', 'input', '[data-scroll-id]'],
  ['on a message', 'opens the next one', '[data-scroll-id]', '[data-scroll-id="2"]'],
  ['on a message', 'closes it', '[data-scroll-id]', 'main'],
])('no slow double click %s %s if the second click is just outside', (_, __, first, second) => {
  const rows = [1, 2].map((id) => `<div data-scroll-id="${id}"><input type="checkbox"></div>`)
  document.body.innerHTML = `<main>${rows.join('')}</main>`
  const place = document.querySelector(second)!
  const press = vi.fn()
  place.addEventListener('click', ({ target }) => target === place && press())
  const { x, y } = document.querySelector('input')!.getBoundingClientRect()
  // Ends the double click of the test before.
  window.dispatchEvent(new KeyboardEvent('keydown'))
  click(document.querySelector(first)!, x + 5, 1, y + 5)
  press.mockClear()
  // 15 px beside the first click, still within the 20 px of a double click.
  click(place, x + 20, 1, y + 5)
  expect(press).not.toHaveBeenCalled()
})

test('the second click of a slow double click into a field does not leave it if it is beside the field', () => {
  document.body.innerHTML = '<p style="padding: 30px"><input type="search"></p>'
  const [surroundings, field] = [document.querySelector('p')!, document.querySelector('input')!]
  const press = vi.fn()
  surroundings.onmousedown = press
  // A synthetic press doesn't move the focus, so the test sets it as a real click into the field
  // would.
  field.focus()
  const { x, y } = field.getBoundingClientRect()
  click(surroundings, x + 20, 1, y - 5)
  expect(press).toHaveBeenCalledOnce()
  // The first press beside the field has passed, because the focus only matters during a double
  // click. This one is 2 px further and would do nothing but take the focus away, so the count
  // stays at 1.
  click(surroundings, x + 22, 1, y - 5)
  expect(press).toHaveBeenCalledOnce()
})
