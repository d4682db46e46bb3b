/** The tables of projects, tracked keywords and what was found about them, in a file of their own. */

import type { DatabaseSync } from 'node:sqlite';
import { makeTables } from '#main/databases/columns.ts';
import { getDb } from '#main/databases/connector-store.ts';

const TABLES = `
CREATE TABLE IF NOT EXISTS seo_projects (
  id TEXT PRIMARY KEY,
  owner_email TEXT NOT NULL,
  user_app_id TEXT,
  app_id TEXT,
  platform TEXT NOT NULL DEFAULT 'ios',
  name TEXT NOT NULL,
  website_url TEXT,
  app_store_url TEXT,
  website_domain TEXT,
  country TEXT NOT NULL DEFAULT 'us',
  language_code TEXT NOT NULL DEFAULT 'en',
  device TEXT NOT NULL DEFAULT 'desktop',
  product_description TEXT,
  target_audience TEXT,
  outreach_persona TEXT,
  scan_interval_hours INTEGER NOT NULL DEFAULT 72,
  enabled INTEGER NOT NULL DEFAULT 1,
  data_pool_enabled INTEGER NOT NULL DEFAULT 1,
  outreach_enabled INTEGER NOT NULL DEFAULT 0,
  outreach_autopilot INTEGER NOT NULL DEFAULT 0,
  daily_provider_budget_cents INTEGER NOT NULL DEFAULT 200,
  last_scanned_at TEXT,
  round_began_at TEXT, -- in which every keyword has its turn
  last_manual_scan_at TEXT,
  scan_failure TEXT, -- of the latest one, where it was cut short
  searches_failed_at TEXT, -- when a scan that nobody asked for had no others
  last_link_discovery_at TEXT,
  last_backlink_verify_at TEXT,
  created_at TEXT NOT NULL,
  updated_at TEXT NOT NULL
);
CREATE INDEX IF NOT EXISTS seo_projects_owner_idx ON seo_projects (owner_email, created_at DESC);

CREATE TABLE IF NOT EXISTS seo_keywords (
  id TEXT PRIMARY KEY,
  project_id TEXT NOT NULL REFERENCES seo_projects (id) ON DELETE CASCADE,
  owner_email TEXT NOT NULL,
  keyword TEXT NOT NULL,
  country TEXT NOT NULL,
  language_code TEXT NOT NULL,
  device TEXT NOT NULL,
  source TEXT NOT NULL DEFAULT 'manual',
  tags TEXT NOT NULL DEFAULT '[]',
  is_active INTEGER NOT NULL DEFAULT 1,
  latest_website_position INTEGER,
  latest_app_store_position INTEGER,
  previous_website_position INTEGER,
  previous_app_store_position INTEGER,
  best_website_position INTEGER,
  best_app_store_position INTEGER,
  ai_overview_present INTEGER NOT NULL DEFAULT 0,
  ai_overview_cites_project INTEGER NOT NULL DEFAULT 0,
  latest_top_domains TEXT NOT NULL DEFAULT '[]',
  last_checked_at TEXT,
  previous_checked_at TEXT,
  last_failed_at TEXT,
  created_at TEXT NOT NULL,
  updated_at TEXT NOT NULL,
  UNIQUE (project_id, keyword, country, device)
);
CREATE INDEX IF NOT EXISTS seo_keywords_project_idx ON seo_keywords (project_id, is_active);

CREATE TABLE IF NOT EXISTS seo_rank_checks (
  id TEXT PRIMARY KEY,
  keyword_id TEXT NOT NULL REFERENCES seo_keywords (id) ON DELETE CASCADE,
  project_id TEXT NOT NULL,
  owner_email TEXT NOT NULL,
  country TEXT, -- with language and device: where was searched, null where nobody noted it
  language_code TEXT,
  device TEXT,
  checked_at TEXT NOT NULL,
  website_position INTEGER,
  app_store_position INTEGER,
  website_result_url TEXT,
  app_store_result_url TEXT,
  ai_overview_present INTEGER NOT NULL DEFAULT 0,
  ai_overview_cites_project INTEGER NOT NULL DEFAULT 0,
  ai_overview_cited_domains TEXT NOT NULL DEFAULT '[]',
  top_results TEXT NOT NULL DEFAULT '[]',
  total_results INTEGER,
  provider TEXT NOT NULL,
  snapshot_id TEXT,
  check_source TEXT NOT NULL DEFAULT 'scheduled'
);
DROP INDEX IF EXISTS seo_rank_checks_keyword_idx;
DROP INDEX IF EXISTS seo_rank_checks_project_idx;
CREATE INDEX IF NOT EXISTS seo_rank_checks_of_keyword ON seo_rank_checks
  (keyword_id, country, language_code, device, checked_at);
-- A project's curve is read from it alone.
CREATE INDEX IF NOT EXISTS seo_rank_checks_of_project ON seo_rank_checks
  (project_id, country, language_code, device, checked_at, keyword_id, website_position);

CREATE TABLE IF NOT EXISTS seo_serp_snapshots (
  id TEXT PRIMARY KEY,
  cache_key TEXT NOT NULL UNIQUE,
  keyword TEXT NOT NULL,
  country TEXT NOT NULL,
  language_code TEXT NOT NULL,
  device TEXT NOT NULL,
  fetched_on TEXT NOT NULL,
  provider TEXT NOT NULL,
  payload TEXT NOT NULL,
  item_count INTEGER NOT NULL DEFAULT 0,
  total_results INTEGER,
  hit_count INTEGER NOT NULL DEFAULT 0,
  created_at TEXT NOT NULL
);
CREATE INDEX IF NOT EXISTS seo_serp_snapshots_day_idx ON seo_serp_snapshots (fetched_on);

CREATE TABLE IF NOT EXISTS seo_keyword_metrics (
  keyword TEXT NOT NULL,
  country TEXT NOT NULL,
  language_code TEXT NOT NULL,
  search_volume INTEGER,
  cpc REAL,
  competition REAL,
  difficulty INTEGER,
  search_intent TEXT,
  monthly_searches TEXT NOT NULL DEFAULT '[]',
  provider TEXT NOT NULL,
  refreshed_at TEXT NOT NULL,
  PRIMARY KEY (keyword, country, language_code)
);

CREATE TABLE IF NOT EXISTS seo_competitors (
  id TEXT PRIMARY KEY,
  project_id TEXT NOT NULL REFERENCES seo_projects (id) ON DELETE CASCADE,
  owner_email TEXT NOT NULL,
  domain TEXT NOT NULL,
  label TEXT,
  kind TEXT NOT NULL DEFAULT 'website',
  auto_discovered INTEGER NOT NULL DEFAULT 0,
  discovered_from TEXT,
  overlap_keywords INTEGER NOT NULL DEFAULT 0,
  avg_position REAL,
  last_analyzed_at TEXT,
  created_at TEXT NOT NULL,
  updated_at TEXT NOT NULL,
  UNIQUE (project_id, domain)
);

CREATE TABLE IF NOT EXISTS seo_competitor_keywords (
  id TEXT PRIMARY KEY,
  competitor_id TEXT NOT NULL REFERENCES seo_competitors (id) ON DELETE CASCADE,
  project_id TEXT NOT NULL,
  owner_email TEXT NOT NULL,
  keyword TEXT NOT NULL,
  country TEXT NOT NULL,
  language_code TEXT NOT NULL,
  competitor_position INTEGER,
  our_position INTEGER,
  search_volume INTEGER,
  difficulty INTEGER,
  cpc REAL,
  tracked INTEGER NOT NULL DEFAULT 0,
  discovered_at TEXT NOT NULL,
  UNIQUE (competitor_id, keyword, country)
);
CREATE INDEX IF NOT EXISTS seo_competitor_keywords_project_idx
  ON seo_competitor_keywords (project_id, our_position);

CREATE TABLE IF NOT EXISTS seo_usage_ledger (
  id TEXT PRIMARY KEY,
  project_id TEXT,
  owner_email TEXT NOT NULL,
  provider TEXT NOT NULL,
  step TEXT NOT NULL,
  units INTEGER NOT NULL DEFAULT 1,
  cost_micros INTEGER NOT NULL DEFAULT 0,
  created_at TEXT NOT NULL
);
CREATE INDEX IF NOT EXISTS seo_usage_ledger_project_idx
  ON seo_usage_ledger (project_id, created_at DESC);

CREATE TABLE IF NOT EXISTS seo_domain_reports (
  id TEXT PRIMARY KEY,
  project_id TEXT NOT NULL REFERENCES seo_projects (id) ON DELETE CASCADE,
  owner_email TEXT NOT NULL,
  kind TEXT NOT NULL,
  domain TEXT NOT NULL,
  country TEXT NOT NULL DEFAULT '',
  language_code TEXT NOT NULL DEFAULT '',
  data TEXT NOT NULL,
  is_partial INTEGER NOT NULL DEFAULT 0, -- some of its lists failed to load
  cost_micros INTEGER NOT NULL DEFAULT 0,
  created_at TEXT NOT NULL
);
CREATE INDEX IF NOT EXISTS seo_domain_reports_lookup_idx
  ON seo_domain_reports (project_id, kind, domain, country, created_at DESC);

CREATE TABLE IF NOT EXISTS seo_site_audits (
  id TEXT PRIMARY KEY,
  project_id TEXT NOT NULL REFERENCES seo_projects (id) ON DELETE CASCADE,
  owner_email TEXT NOT NULL,
  start_url TEXT NOT NULL,
  status TEXT NOT NULL,
  max_pages INTEGER NOT NULL,
  pages_crawled INTEGER NOT NULL DEFAULT 0,
  health_score INTEGER,
  issue_counts TEXT NOT NULL DEFAULT '{"error":0,"warning":0,"notice":0}',
  summary TEXT NOT NULL DEFAULT '[]',
  pages TEXT NOT NULL DEFAULT '[]',
  issues TEXT NOT NULL DEFAULT '[]',
  error TEXT,
  created_at TEXT NOT NULL,
  updated_at TEXT NOT NULL,
  finished_at TEXT
);
CREATE INDEX IF NOT EXISTS seo_site_audits_project_idx
  ON seo_site_audits (project_id, created_at DESC);`;

/** What these columns hold in projects of earlier versions, which didn't have them. */
const FILL = {
  'seo_keywords.latest_top_domains': `
    UPDATE seo_keywords SET latest_top_domains = coalesce((
      SELECT json_group_array(domain ORDER BY position) FROM (
        SELECT result.value ->> 'domain' AS domain, min(result.value ->> 'position') AS position
        FROM json_each((
          SELECT top_results FROM seo_rank_checks
          WHERE keyword_id = seo_keywords.id ORDER BY checked_at DESC LIMIT 1
        )) AS result
        WHERE result.value ->> 'domain' <> ''
        GROUP BY 1 ORDER BY 2 LIMIT 10
      )
    ), '[]')`,
  'seo_projects.round_began_at': 'UPDATE seo_projects SET round_began_at = last_scanned_at',
  // Of a keyword that was searched elsewhere before, only the day of its move was kept.
  'seo_rank_checks.device': `
    UPDATE seo_rank_checks SET (country, language_code, device) = (
      SELECT country, language_code, device FROM seo_keywords
      WHERE id = keyword_id AND checked_at > coalesce(moved_at, '')
    )`,
  'seo_keywords.previous_checked_at': `
    UPDATE seo_keywords SET previous_checked_at = (
      SELECT checked_at FROM seo_rank_checks
      WHERE keyword_id = seo_keywords.id AND seo_rank_checks.device IS NOT NULL
      ORDER BY checked_at DESC LIMIT 1 OFFSET 1
    )`,
};

const createTables = (db: DatabaseSync) => makeTables(db, TABLES, FILL);

export const seoDb = (): DatabaseSync => getDb('seo_growth', createTables);
