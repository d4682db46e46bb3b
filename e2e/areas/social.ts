import { expect, test } from 'vitest';
import { running } from '../outside.ts';
import { partsOf } from '../screen.ts';

const { button, main } = partsOf(() => running.instance.page);
const textbox = (name: string) => main().getByRole('textbox', { name, exact: true });

test('a post is written once and appears on every account', async () => {
  const { x, linkedIn } = running.outside;
  await button('Social Media').click();
  await button('New post').click();
  await textbox('Post').fill('Tidewatch 3 is here (and free)');
  await button(/@lanternrow/).click();
  await button(/Maya Holm/, main()).click();
  await button('Publish now').click();
  await main()
    .getByRole('article')
    .filter({ hasText: 'Tidewatch 3 is here' })
    .getByText('Published')
    .waitFor();
  expect(x.posts.at(-1)).toMatchObject({ text: 'Tidewatch 3 is here (and free)' });
  expect(linkedIn.posts.at(-1)).toMatchObject({ text: 'Tidewatch 3 is here (and free)' });
});

test('a planned post stays planned when its change is refused', async () => {
  const time = main().getByLabel('Date and time');
  const post = (text: string) => main().getByRole('article').filter({ hasText: text });
  await button('New post').click();
  await textbox('Post').fill('See you tomorrow');
  await button(/@lanternrow/).click();
  await main().getByText('At a time').click();
  await time.fill('2099-05-04T09:00');
  await button('Schedule').click();
  await post('See you tomorrow').getByText('Scheduled').waitFor();

  await main().getByText('See you tomorrow').click();
  await button('Edit post').click();
  await textbox('Post').fill('See you yesterday');
  await time.fill('2020-05-04T09:00');
  await button('Schedule').click();
  await main().getByText('This time has passed. Pick a later one.').waitFor();
  await button('Social Media', running.instance.page.getByRole('banner')).click();
  await post('See you tomorrow').getByText('Scheduled').waitFor();
});

test('pictures become slides, and go out with their texts', async () => {
  await main().getByText('Three ways to keep a fern alive').click();
  await button('Edit slides').click();
  await textbox('Heading').fill('Keep your fern alive');
  await button('Save draft').click();
  await main().getByText('Saved').waitFor();

  const { page } = running.instance;
  await button('Social Media', page.getByRole('banner')).click();
  await main().getByText('Three ways to keep a fern alive').click();
  await button('Edit post').click();
  await button(/@lanternrow/).click();
  await button('Publish now').click();
  await main()
    .getByRole('article')
    .filter({ hasText: 'Three ways' })
    .getByText('Published')
    .waitFor();
  const { media = [] } = running.outside.x.posts.at(-1) ?? {};
  expect(media.map(({ type }) => type)).toEqual(['image/jpeg', 'image/jpeg', 'image/jpeg']);
  expect(running.instance.problems).toEqual([]);
});
