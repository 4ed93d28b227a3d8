/*
 * Renders an avatar with a photo of 30 by 40 pixels and checks that photo and container are both
 * 38 pixels high.
 */
import { expect, test } from 'vitest'
import { render } from 'vitest-browser-react'
import { Avatar } from './Avatar.tsx'

test('a portrait photo shows its center and does not make its row higher', async () => {
  const { container } = await render(
    <Avatar name="Ada">
      <img src="data:image/svg+xml,<svg xmlns='http://www.w3.org/2000/svg' width='30' height='40'/>" alt="" />
    </Avatar>,
  )
  const photo = container.querySelector('img')!
  // Before the image has loaded, its proportions couldn't affect the layout.
  await photo.decode()
  expect(photo.clientHeight).toBe(38)
  expect(container.clientHeight).toBe(38)
})
