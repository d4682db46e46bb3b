/** Who may sign in here, and the tokens that prove it. */

import { createHash, randomBytes } from 'node:crypto';
import { jwtVerify, SignJWT } from 'jose';
import { BETA_FEATURES } from '#common/beta-features.ts';
import { normalizeEmail } from '#common/email.ts';
import type { LocalDb } from '#server/database/connection.ts';

const ACCESS_SECONDS = 3600;

/** The hosted service's own form of a user, which the auth client keeps in its session. */
export type ServiceUser = {
  id: string;
  aud: 'authenticated';
  role: 'authenticated';
  email: string;
  user_metadata: { full_name?: string };
  app_metadata: { provider: 'local' };
  created_at: string;
};

export type Session = {
  access_token: string;
  token_type: 'bearer';
  expires_in: number;
  expires_at: number;
  refresh_token: string;
  user: ServiceUser;
};

export type Accounts = ReturnType<typeof createAccounts>;

/** Nobody else could enrol the users of this service in what its pages keep for the enrolled. */
const ENROL_SQL = `
insert into user_beta_features (user_id, feature_key)
select id, feature
from auth.users, unnest(array['${Object.values(BETA_FEATURES).join("', '")}']) as feature
on conflict do nothing;
`;

/** Also lets the database's functions see who asks: `auth.uid()` reads the setting of a transaction. */
export const ACCOUNTS_SQL = `
create table if not exists auth.refresh_tokens (
  token_hash text        primary key,
  user_id    uuid        not null references auth.users (id) on delete cascade,
  created_at timestamptz not null default now()
);
create or replace function auth.uid() returns uuid language sql stable as
  $$ select nullif(current_setting('orvanta.user_id', true), '')::uuid $$;
${ENROL_SQL}`;

const hashOf = (token: string) => createHash('sha256').update(token).digest('hex');

/** `onLostAccount` hears of a session that was opened here for an account that isn't here any more. */
export function createAccounts(db: LocalDb, secret: Uint8Array, onLostAccount: () => void) {
  async function newSession(user: ServiceUser, refreshToken: string): Promise<Session> {
    const expiresAt = Math.floor(Date.now() / 1000) + ACCESS_SECONDS;
    const token = new SignJWT({
      email: user.email,
      user_metadata: user.user_metadata,
      role: user.role,
    })
      .setProtectedHeader({ alg: 'HS256' })
      .setSubject(user.id)
      .setAudience(user.aud)
      .setIssuedAt()
      .setExpirationTime(expiresAt);
    return {
      access_token: await token.sign(secret),
      token_type: 'bearer',
      expires_in: ACCESS_SECONDS,
      expires_at: expiresAt,
      refresh_token: refreshToken,
      user,
    };
  }

  async function findUser(id: string): Promise<ServiceUser | null> {
    const { rows } = await db.query<UserRow>(`${SELECT_USER} where id = $1`, [id]);
    return rows[0] ? userOf(rows[0]) : null;
  }

  return {
    findUser,

    /** Finds the account of the address, or makes one with a workspace of its own. */
    async enter(name: string, address: string): Promise<ServiceUser> {
      const email = normalizeEmail(address);
      const metadata = JSON.stringify({ full_name: name.trim() });
      return db.transaction(async (transaction) => {
        const known = await transaction.query<UserRow>(
          `update auth.users set raw_user_meta_data = raw_user_meta_data || $2::jsonb
           where email = $1 returning ${USER_COLUMNS}`,
          [email, metadata],
        );
        if (known.rows[0]) return userOf(known.rows[0]);
        const made = await transaction.query<UserRow>(
          `insert into auth.users (email, raw_user_meta_data) values ($1, $2::jsonb)
           returning ${USER_COLUMNS}`,
          [email, metadata],
        );
        const user = userOf(made.rows[0] as UserRow);
        await transaction.query(
          `with workspace as (
             insert into workspaces (name, owner_user_id, owner_email) values ($1, $2, $3) returning id
           )
           insert into workspace_members (workspace_id, user_id, role, status)
           select id, $2, 'owner', 'active' from workspace`,
          [name.trim() || email, user.id, email],
        );
        return user;
      });
    },

    async openSession(user: ServiceUser): Promise<Session> {
      await db.exec(ENROL_SQL);
      const refreshToken = randomBytes(32).toString('base64url');
      await db.query('insert into auth.refresh_tokens (token_hash, user_id) values ($1, $2)', [
        hashOf(refreshToken),
        user.id,
      ]);
      return newSession(user, refreshToken);
    },

    /** The refresh token stays the same, so an answer that got lost costs nobody the session. */
    async refresh(refreshToken: string): Promise<Session | null> {
      const { rows } = await db.query<{ user_id: string }>(
        'select user_id from auth.refresh_tokens where token_hash = $1',
        [hashOf(refreshToken)],
      );
      const user = rows[0] && (await findUser(rows[0].user_id));
      if (!user) onLostAccount();
      return user ? newSession(user, refreshToken) : null;
    },

    async endSessions(userId: string): Promise<void> {
      await db.query('delete from auth.refresh_tokens where user_id = $1', [userId]);
    },

    async updateMetadata(userId: string, metadata: object): Promise<ServiceUser | null> {
      const { rows } = await db.query<UserRow>(
        `update auth.users set raw_user_meta_data = raw_user_meta_data || $2::jsonb
         where id = $1 returning ${USER_COLUMNS}`,
        [userId, JSON.stringify(metadata)],
      );
      return rows[0] ? userOf(rows[0]) : null;
    },

    /** The user whom an access token names; null for one that nobody here has, or made elsewhere. */
    async signedInUser(accessToken: string): Promise<ServiceUser | null> {
      const verified = await jwtVerify(accessToken, secret, {
        audience: 'authenticated',
        algorithms: ['HS256'],
      }).catch(() => null);
      if (!verified?.payload.sub) return null;
      const user = await findUser(verified.payload.sub);
      if (!user) onLostAccount();
      return user;
    },
  };
}

type UserRow = {
  id: string;
  email: string;
  raw_user_meta_data: ServiceUser['user_metadata'];
  created_at: string;
};

const USER_COLUMNS = 'id, email, raw_user_meta_data, created_at';
const SELECT_USER = `select ${USER_COLUMNS} from auth.users`;

const userOf = (row: UserRow): ServiceUser => ({
  id: row.id,
  aud: 'authenticated',
  role: 'authenticated',
  email: row.email,
  user_metadata: row.raw_user_meta_data,
  app_metadata: { provider: 'local' },
  created_at: row.created_at,
});
