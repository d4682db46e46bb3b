/**
 * The company as an agency: many apps, three years of figures, thousands of memories and a long chat. Its
 * owner's data folder is filled as years of use would have left it.
 */

import { spawn } from 'node:child_process';
import path from 'node:path';
import { text } from 'node:stream/consumers';
import { LOCAL_SYNCS } from '#common/datasets.ts';
import { type Company, createCompany } from './company.ts';
import { embed } from './models/embeddings.ts';
import { fillSyncedFigures, hasSyncedFigures } from './synced-figures.ts';

export const createLargeCompany = (apps = 60): Company =>
  createCompany({ apps, countries: 24, days: 1095, reviewers: 4, adRounds: 5, posts: 30 });

/** The instance must not run yet, and its owner have an account. */
export async function fillLargeCompany(
  company: Company,
  environment: NodeJS.ProcessEnv,
): Promise<void> {
  const child = spawn(process.execPath, [import.meta.filename], {
    env: environment,
    stdio: ['pipe', 'ignore', 'pipe'],
  });
  child.stdin.end(JSON.stringify(company));
  const [output, exitCode] = await Promise.all([
    text(child.stderr),
    new Promise((resolve) => child.once('close', resolve)),
    fillSyncedFigures(company, environment),
  ]);
  if (exitCode !== 0) throw new Error(`The large company could not be made:\n${output}`);
}

export const LONG_CHAT = 'Everything about our apps';
const MESSAGES_PER_APP = 34;

async function fillDesktopDatabase(company: Company): Promise<void> {
  const { openDesktopDatabase } = await import('#main/databases/desktop-database.ts');
  const database = openDesktopDatabase();
  for (const { provider, capability, dataset } of LOCAL_SYNCS) {
    // Those of ads on Meta and TikTok came with the owner's account.
    if (!hasSyncedFigures(dataset.domain) && dataset.domain !== 'paid_social') continue;
    const message = 'Synced for years.';
    database.recordSyncRun({ provider, capability, status: 'success', rowsImported: 1, message });
  }
  const { id: threadId } = database.createLocalChatThread({ title: LONG_CHAT });
  for (const { name } of company.apps) {
    for (let place = 0; place < MESSAGES_PER_APP; place += 2) {
      const question = `How did ${name} do in week ${place + 1}?`;
      const answer = `**${name}** had ${900 + place * 7} downloads.\n\n- Search brought most\n- Germany grew`;
      database.addLocalChatMessage({ threadId, role: 'user', content: question });
      database.addLocalChatMessage({ threadId, role: 'assistant', content: answer });
    }
  }
  database.close();
}

const SUBJECTS =
  'the price|screenshots|the subtitle|ads|reviews|the widget|onboarding|trials'.split('|');
const FINDINGS =
  'grew in|fell in|were liked in|should stay in|were tested in|cost too much in'.split('|');
const PLACES = 'Germany|Japan|spring|autumn|the first week|search|Brazil'.split('|');

/** Half are facts, half episodes. */
const MEMORIES_PER_APP = 334;

async function fillMemory({ apps, ownerEmail }: Company): Promise<void> {
  const { openEmbeddedDatabase } = await import('#server/database/local-database.ts');
  const { loadLocalSchema } = await import('#server/database/migrations.ts');
  const { userDataFolder } = await import('#node/folders.ts');
  const folder = path.join(userDataFolder(), 'cofounder', 'database');
  const { db } = await openEmbeddedDatabase(folder, loadLocalSchema());
  const sentences = SUBJECTS.flatMap((subject) =>
    FINDINGS.flatMap((finding) => PLACES.map((place) => `${subject} ${finding} ${place}`)),
  );
  await db.exec('create temp table sentences (place int, sentence text, meaning vector(1536))');
  await db.exec('create temp table apps (place int, id text, name text, meaning vector(1536))');
  for (const [place, sentence] of sentences.entries()) {
    await db.query('insert into sentences values ($1, $2, $3)', [
      place,
      sentence,
      vector(sentence),
    ]);
  }
  for (const { index, appleId, name } of apps) {
    await db.query('insert into apps values ($1, $2, $3, $4)', [
      index,
      appleId,
      name,
      vector(name),
    ]);
  }
  // Making an index of all takes a fifth of the time that bringing them in one by one does.
  const indexes = await db.query<{ name: string; statement: string }>(
    `select indexname as name, indexdef as statement from pg_indexes where indexname like '%meaning_idx'`,
  );
  for (const { name } of indexes.rows) await db.exec(`drop index ${name}`);
  const half = MEMORIES_PER_APP / 2;
  const memories = `from apps, sentences where sentences.place < ${half} order by sentences.place`;
  const meaning = 'apps.meaning + sentences.meaning';
  const age = "now() - sentences.place * interval '5 days' - apps.place * interval '1 minute'";
  await db.exec(`
    insert into cofounder_memory_facts
      (owner_email, app_id, key, value, embedding, created_at, updated_at)
    select '${ownerEmail}', id, 'note ' || sentences.place, name || ': ' || sentence, ${meaning}, ${age}, ${age}
    ${memories};
    insert into cofounder_memory_episodes (owner_email, app_id, summary, embedding, created_at)
    select '${ownerEmail}', id, 'Changed ' || name || ' since ' || sentence, ${meaning}, ${age} ${memories}`);
  await db.exec("set maintenance_work_mem = '200MB'");
  for (const { statement } of indexes.rows) await db.exec(statement);
  await db.exec(workOf(ownerEmail));
  await db.close();
}

/** What Launchmate has written, proposed and noticed, the newest first. Three proposals an app still wait. */
const workOf = (ownerEmail: string) => `
  create temp table work as
    select '${ownerEmail}' as owner, apps.id as app, name, sentence, sentences.place,
      now() - sentences.place * interval '1 day' - apps.place * interval '1 minute' as at
    from apps, sentences;
  insert into cofounder_runs (owner_email, app_id, status, trigger_source, cadence, started_at, completed_at)
    select owner, app, 'completed', 'schedule', 'daily', at, at + interval '5 minutes'
    from work where place < 60;
  insert into cofounder_reports (owner_email, app_id, cadence, created_at, report)
    select owner, app, 'daily', at, jsonb_build_object(
      'schemaVersion', 1, 'appId', app, 'country', 'us', 'headline', name || ': ' || sentence,
      'health', jsonb_build_object('asoScore', 70, 'downloadsLast7d', 900 + place),
      'highlights', jsonb_build_array(
        jsonb_build_object('title', sentence, 'detail', repeat(sentence || '. ', 6), 'impact', 'neutral')),
      'briefingMarkdown', repeat('- ' || sentence || E'\\n', 40))
    from work where place < 60;
  insert into cofounder_actions
      (owner_email, app_id, fingerprint, action_type, payload, status, created_at, reviewed_at, applied_at)
    select owner, app, app || ' ' || place, 'linear_issue',
      jsonb_build_object('type', 'linear_issue', 'title', name || ': ' || sentence,
        'description', repeat(sentence || '. ', 10)),
      case when place % 20 = 1 then 'proposed' else 'applied' end, at,
      case when place % 20 <> 1 then at end, case when place % 20 <> 1 then at end
    from work where place < 60;
  insert into cofounder_signals (owner_email, app_id, kind, severity, fingerprint, summary, status, created_at)
    select owner, app, 'anomaly', 'medium', place::text, name || ': ' || sentence,
      case when place < 5 then 'open' else 'resolved' end, at
    from work where place < 60;
  insert into cofounder_documents (owner_email, app_id, path, title, content, content_size, created_at, updated_at)
    select owner, app, lower(name) || '/' || place || '.md', sentence, repeat(sentence || '. ', 40), 1500, at, at
    from work where place < 84;
  analyze;`;

const vector = (sentence: string) => JSON.stringify(embed(sentence));

if (import.meta.main) {
  const company = JSON.parse(await text(process.stdin));
  await fillDesktopDatabase(company);
  await fillMemory(company);
}
