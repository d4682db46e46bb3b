/**
 * Tables and functions that only the hosted service fills. On the user's machine they answer as if
 * they were empty, so that the services that look there carry on without them.
 */

export const LOCAL_CLOUD_ONLY_TABLES: ReadonlySet<string> = new Set([
  // API keys and media jobs.
  'api_keys',
  'media_jobs',
  // Accounts that the hosted service connects.
  'apple_ads_credentials',
  'asc_credentials',
  'google_play_credentials',
  'meta_ads_ad_accounts',
  'meta_ads_connections',
  'revenuecat_credentials',
  'seo_provider_credentials',
  'social_media_accounts',
  'superwall_credentials',
  'tiktok_ads_advertisers',
  'tiktok_ads_connections',
  // In-app analytics.
  'analytics_cloud_apps',
  'analytics_cloud_tenants',
  'analytics_superwall_webhooks',
  // Mobile push.
  'device_push_tokens',
  'user_notification_prefs',
  // Conversions forwarded to ad platforms.
  'analytics_signal_configs',
  'analytics_signal_deliveries',
  // Sign-ins under way.
  'cofounder_oauth_states',
  'meta_ads_oauth_states',
  'revenuecat_oauth_states',
  'social_media_oauth_states',
  'tiktok_ads_oauth_states',
  // Store market and keyword research.
  'cofounder_keyword_opportunities',
  'asa_keyword_popularity',
  'apple_search_popularity',
  'apple_search_popularity_coverage',
  'app_brand_terms',
  'app_keyword_suggestions',
  'app_store_app_iaps',
  'app_store_apps',
  'app_store_keyword_clusters',
  'app_store_keyword_embeddings',
  'app_store_keyword_ranks',
  'app_store_keyword_stats',
  'app_store_keyword_suggestions_history',
  'app_store_keywords_to_track',
  'app_store_rank_change_events',
  'chart_snapshots',
  'keyword_brainstorm_runs',
  'keyword_discovery_jobs',
  'localization_jobs',
  'user_keyword_discovery_jobs',
  // A table of former versions.
  'asc_metadata_locales',
  // Visibility, growth, search, social media and creator videos.
  'ai_visibility_answers',
  'ai_visibility_app_mentions',
  'ai_visibility_app_resolutions',
  'ai_visibility_app_settings',
  'ai_visibility_fixes',
  'ai_visibility_intents',
  'ai_visibility_prompts',
  'ai_visibility_runs',
  'ai_visibility_scores_daily',
  'growth_llm_budget_ledger',
  'growth_opportunities',
  'growth_projects',
  'growth_reply_log',
  'growth_scheduled_posts',
  'growth_tracked_citations',
  'seo_backlinks',
  'seo_keyword_metrics',
  'seo_keywords',
  'seo_link_opportunities',
  'seo_outreach_threads',
  'seo_projects',
  'seo_rank_checks',
  'seo_serp_snapshots',
  'seo_usage_ledger',
  'social_media_assets',
  'social_media_folders',
  'social_media_platform_posts',
  'social_media_posts',
  'ugc_clips',
  'ugc_personas',
]);

export const LOCAL_CLOUD_ONLY_RPCS: ReadonlySet<string> = new Set([
  // The secret vault.
  'create_asc_secret',
  'update_asc_secret',
  'read_asc_secret',
  'delete_asc_secret',
  'delete_asc_secret_by_name',
  // Keyword research.
  'compute_keyword_gap',
  'compute_app_keyword_clusters',
  'compute_keyword_demand_trend',
  // The app explorer.
  'record_app_explorer_history',
]);
